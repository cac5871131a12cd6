import { afterAll, expect, test } from "vitest"
import type { Repeated } from "../../contract/common.ts"
import type {
  DatingAnswerReply,
  DatingDeck,
  DatingIntroReply,
  DatingLikesReply,
  DatingMatchesReply,
  DatingMe,
  DatingPhotoReply,
  DatingSwipeReply,
  DatingUndoReply,
} from "../../contract/dating.ts"
import type { ProfileChange } from "../../contract/profile.ts"
import type { HistoryReply, WalletRecord } from "../../contract/wallet.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const GIF = Buffer.from("R0lGODlhAQABAIAAAP///wAAACwAAAAAAQABAAACAkQBADs=", "base64")

const addPhoto = async (who: Person) => {
  const form = new FormData()
  form.set("photo", new File([GIF], "me.gif", { type: "image/gif" }))
  return (await who.call<DatingPhotoReply>("POST", "/api/dating/photos", form)).me
}
const change = (who: Person, body: object) => who.call<DatingMe>("PUT", "/api/dating/me", body)
const live = (who: Person, body: ProfileChange) => who.call("PATCH", "/api/profile", body)
const look = (who: Person, body: object) =>
  who.call<DatingMe>("PUT", "/api/dating/prefs", {
    gender: "any",
    age_min: 18,
    age_max: 99,
    scope: "city",
    goal: null,
    ...body,
  })

/** Each test has a city of its own: nobody else is in its decks. */
async function newcomer(city: string, gender: "m" | "f" = "f") {
  const who = person(`p_${app.state.nextId("t")}`, { adult: true })
  await live(who, { country: "RU", city, gender })
  await addPhoto(who)
  await change(who, { about: "Люблю горы" })
  return who
}
const me = (who: Person) => who.call<DatingMe>("GET", "/api/dating/me")
const deck = async (who: Person) => {
  const { cards } = await who.call<DatingDeck>("GET", "/api/dating/deck")
  return cards.map(({ user_id }) => user_id)
}
const swipe = (who: Person, to: Person, kind: string, more?: object) =>
  who.call<DatingSwipeReply>("POST", "/api/dating/swipe", { to: to.id, kind, ...more })
const write = (who: Person, to: Person, text = "Привет!", key?: string) =>
  who.call<DatingIntroReply & Repeated>("POST", "/api/dating/intro", { to: to.id, text }, key)
const likes = (who: Person) => who.call<DatingLikesReply>("GET", "/api/dating/likes")
const matches = async (who: Person) => (await who.call<DatingMatchesReply>("GET", "/api/dating/matches")).matches
const purse = async (who: Person) => {
  const { balances, payout } = await who.call<WalletRecord>("GET", "/api/vlm/wallet")
  return [balances.VLM, payout.withdrawable]
}

test("two who like each other match once, and only their own chat belongs to it", async () => {
  const [anna, boris, third] = [await newcomer("Тула"), await newcomer("Тула"), await newcomer("Тула")]
  expect(await deck(anna)).toEqual([third.id, boris.id])
  await swipe(anna, boris, "like")
  expect((await swipe(anna, boris, "like")).limits?.likes_left).toBe(29)
  boris.hears()
  anna.hears()
  const { match } = await swipe(boris, anna, "like")
  expect([match?.peer.id, match?.card?.about]).toEqual([anna.id, "Люблю горы"])
  expect(anna.hears()).toMatchObject([{ event: "dating:match", payload: { peer: { id: boris.id }, linked: false } }])
  // Pressed again after a lost answer.
  expect((await swipe(boris, anna, "like")).match?.id).toBe(match?.id)
  expect([await deck(boris), (await me(anna)).counts?.new_matches]).toEqual([[third.id], 1])

  const open = (who: Person, other: Person) =>
    who.call("POST", "/api/chats/direct", { user_id: other.id, keys: who.keyFor(who, other) })
  const link = (id: number) => boris.call("POST", `/api/dating/matches/${match?.id}/chat`, { chat_id: id })
  const foreign = (await open(boris, third)).chat.id
  await expect(link(foreign)).rejects.toMatchObject({ status: 409 })
  const own = (await open(boris, anna)).chat.id
  await link(foreign)
  expect((await matches(anna))[0]?.chat_id).toBe(own)
  expect((await me(anna)).counts?.new_matches).toBe(0)

  await boris.call("POST", `/api/dating/matches/${match?.id}/unmatch`)
  expect([await matches(anna), await deck(anna)]).toEqual([[], [third.id]])
})

test("a paid first message costs only when it is accepted", async () => {
  const [anna, boris] = [await newcomer("Орёл"), await newcomer("Орёл")]
  const idOf = async () => (await likes(boris)).intros[0]!.id
  const statuses = async () => (await likes(anna)).sent_intros.map(({ status }) => status)
  const ways: [status: string, end: () => unknown][] = [
    ["expired", () => app.clock.advance(7 * DAY)],
    ["expired", () => boris.call("POST", `/api/users/${anna.id}/block`)],
    ["expired", () => boris.call("DELETE", "/api/dating/me")],
    ["declined", async () => boris.call("POST", `/api/dating/intros/${await idOf()}/decline`)],
  ]
  for (const [status, end] of ways) {
    expect((await write(anna, boris)).amount).toBe(2)
    expect(await purse(anna)).toEqual([98, 98])
    await expect(write(anna, boris, "Ещё раз")).rejects.toMatchObject({ status: 409 })
    await end()
    app.clock.advance(1)
    expect([await purse(anna), (await statuses())[0]]).toEqual([[100, 100], status])
    await boris.call("DELETE", `/api/users/${anna.id}/block`)
    await addPhoto(boris)
    await change(boris, { about: "Снова здесь" })
  }
  expect([await deck(anna), await deck(boris)]).toEqual([[], []])
  const olga = await newcomer("Орёл")
  const press = () => write(olga, boris, "Ау", "key")
  const answers = [await press(), await press()]
  await boris.call("POST", `/api/dating/intros/${await idOf()}/decline`)
  expect([...answers, await press()].map(({ ended }) => ended)).toEqual([undefined, undefined, true])

  const vera = await newcomer("Орёл")
  for (const text of ["Я", "Пиши мне на t.me/x", "Переведи мне 500", "Загляни на сайт.рф"]) {
    await expect(write(vera, boris, text)).rejects.toMatchObject({ status: 400 })
  }
  await write(vera, boris, "Пойдём в горы?")
  const accept = async (id: number) =>
    (await boris.call<DatingAnswerReply>("POST", `/api/dating/intros/${id}/accept`)).match
  const id = await idOf()
  const match = await accept(id)
  expect([match?.intro?.text, (await accept(id))?.id]).toEqual(["Пойдём в горы?", match?.id])
  expect(await purse(vera)).toEqual([98, 98])
  const { items } = await vera.call<HistoryReply>("GET", "/api/vlm/history")
  expect(items.map(({ type }) => type)).toEqual(["dating_intro_settle", "deposit"])

  const gone = await newcomer("Орёл")
  await write(vera, gone)
  app.accounts.removeUser(gone.user)
  app.clock.advance(1)
  expect(await purse(vera)).toEqual([98, 98])
})

test("who likes somebody stays unknown until the likes are open", async () => {
  const [anna, boris, vera] = [await newcomer("Пермь"), await newcomer("Пермь"), await newcomer("Пермь")]
  await swipe(boris, anna, "like")
  await swipe(vera, anna, "super", { message: "Вы чудо" })
  const locked = await likes(anna)
  expect(locked.likes[0]).toMatchObject({ user_id: vera.id, kind: "super", super_message: "Вы чудо" })
  const { at, ...hidden } = locked.likes[1]!
  const [drawn] = hidden.photos
  expect(hidden).toEqual({ user_id: expect.any(Number), photos: [drawn], blurred: true, kind: "like" })
  expect([hidden.user_id < 0, (await me(boris)).photos.some(({ id }) => id === drawn)]).toEqual([true, false])
  const picture = await anna.request("GET", `/api/dating/photos/${drawn}/file`)
  expect([picture.status, picture.headers.get("content-type")]).toEqual([200, "image/png"])
  const { cards } = await anna.call<DatingDeck>("GET", "/api/dating/deck")
  expect(cards.map(({ user_id, liked_you }) => [user_id, liked_you])).toEqual([
    [vera.id, "super"],
    [boris.id, undefined],
  ])

  for (const _ of [1, 2]) await anna.call("POST", "/api/dating/likes/unlock")
  expect([(await purse(anna))[0], (await likes(anna)).likes[1]?.user_id]).toEqual([98.5, boris.id])
  // What was paid outlives the card.
  await anna.call("DELETE", "/api/dating/me")
  expect((await change(anna, { about: "Заново" })).profile?.likes_unlocked).toBe(true)
})

test("nobody sees a card, or its photos, that is not for them", async () => {
  const [owner, reader] = [await newcomer("Омск", "m"), await newcomer("Омск")]
  const photo = (await me(owner)).photos[0]!.id
  const sees = async () => {
    const { status } = await reader.request("GET", `/api/dating/photos/${photo}/file`)
    return [(await deck(reader)).includes(owner.id), status === 200]
  }
  expect(await sees()).toEqual([true, true])
  await expect(change(owner, { incognito: true })).rejects.toMatchObject({ code: "PLUS_REQUIRED" })
  await owner.call("POST", "/api/dating/plus")
  const contact = { user_id: reader.id }
  const block = `/api/users/${owner.id}/block`
  const ways: [name: string, hide: () => Promise<unknown>, show: () => Promise<unknown>][] = [
    ["paused", () => change(owner, { active: false }), () => change(owner, { active: true })],
    ["incognito", () => change(owner, { incognito: true }), () => change(owner, { incognito: false })],
    [
      "hidden from contacts",
      () => change(owner, { hide_from_contacts: true }).then(() => owner.call("POST", "/api/contacts", contact)),
      () => owner.call("DELETE", `/api/contacts/${reader.id}`),
    ],
    ["blocked", () => reader.call("POST", block), () => reader.call("DELETE", block)],
  ]
  for (const [name, hide, show] of ways) {
    await hide()
    expect(await sees(), name).toEqual([false, false])
    await expect(swipe(reader, owner, "like"), name).rejects.toMatchObject({ status: 404 })
    await show()
    expect(await sees(), name).toEqual([true, true])
  }
  // Whoever keeps their city to themself can't be found by it.
  await live(owner, { privacy: { city: "nobody" } })
  expect(await deck(reader)).toEqual([])
  await look(reader, { scope: "any" })
  const { cards } = await reader.call<DatingDeck>("GET", "/api/dating/deck")
  expect(cards.find(({ user_id }) => user_id === owner.id)).toMatchObject({ city: null, city_temporary: false })
  await look(reader, { scope: "any", gender: "f" })
  expect(await deck(reader)).not.toContain(owner.id)

  // Who was liked by somebody incognito sees them.
  await look(reader, {})
  await live(owner, { privacy: { city: "all" } })
  await change(owner, { incognito: true })
  await swipe(owner, reader, "like")
  expect(await sees()).toEqual([true, true])
})

test("a deck begins with the boosted and the newest, and costs what it says", async () => {
  const anna = await newcomer("Сочи")
  const others = [await newcomer("Сочи"), await newcomer("Сочи"), await newcomer("Сочи")]
  const [first, second, third] = others.reverse() as [Person, Person, Person]
  expect(await deck(anna)).toEqual([first.id, second.id, third.id])
  await live(third, { country: "RU", city: "сочи", gender: "f" })
  await third.call("POST", "/api/dating/boost")
  const late = await newcomer("Сочи")
  await swipe(anna, first, "pass")
  expect(await deck(anna)).toEqual([third.id, late.id, second.id])
  await live(late, { privacy: { city: "nobody" } })
  await expect(late.call("POST", "/api/dating/boost")).rejects.toMatchObject({ code: "CITY_HIDDEN" })
  await live(late, { privacy: { city: "all" } })

  const undo = () => anna.call<DatingUndoReply>("POST", "/api/dating/undo")
  await expect(undo()).rejects.toMatchObject({ code: "PLUS_REQUIRED" })
  for (const _ of [1, 2]) await swipe(anna, second, "super")
  expect((await purse(anna))[0]).toBe(99)
  const { limits } = await anna.call<DatingMe>("POST", "/api/dating/plus")
  expect(limits).toEqual({ likes_left: null, free_supers_left: 3 })
  await expect(look(anna, { height_min: 190, height_max: 150 })).rejects.toMatchObject({ status: 400 })
  expect((await swipe(anna, third, "super", { expected_price: 0 })).limits?.free_supers_left).toBe(2)
  expect((await purse(anna))[0]).toBe(93)
  expect([(await undo()).card?.user_id, (await undo()).card]).toEqual([first.id, undefined])

  // The free ones were used on another device: "free" was agreed to, and nothing is taken.
  const free = swipe(third, anna, "super", { expected_price: 0 })
  await expect(free).rejects.toMatchObject({ code: "PRICE_CHANGED" })

  const poor = await newcomer("Сочи")
  for (let spent = 0; spent < 96; spent += 6) await poor.call("POST", "/api/dating/plus")
  await expect(poor.call("POST", "/api/dating/plus")).rejects.toMatchObject({ code: "NEED_VLM", need: 2 })
})

test("a paid super-like is seen by whom it is for, or costs nothing", async () => {
  const [anna, boris] = [await newcomer("Чита"), await newcomer("Чита")]
  await swipe(boris, anna, "pass")
  await swipe(anna, boris, "super", { message: "И всё же" })
  expect((await likes(boris)).likes).toMatchObject([{ user_id: anna.id, super_message: "И всё же" }])
  await swipe(boris, anna, "pass")
  expect((await likes(boris)).likes).toEqual([])

  const vera = await newcomer("Чита")
  await write(boris, vera)
  await boris.call("POST", "/api/dating/report", { user_id: vera.id, reason: "spam" })
  expect((await purse(boris))[0]).toBe(100)
  expect(await deck(vera)).toEqual([anna.id])
  await expect(swipe(vera, boris, "super")).rejects.toMatchObject({ status: 404 })
  await expect(write(vera, boris)).rejects.toMatchObject({ status: 404 })
  expect((await purse(vera))[0]).toBe(100)
})
