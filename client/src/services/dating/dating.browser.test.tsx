/*
 * Runs the whole `DatingRoot` in a browser against a made-up server: the mocked `api` notes each
 * path in `asked` and answers from the handlers in `service`. Before each test `me` is built anew,
 * and a test then adds handlers, calls `show` and works with buttons and headings as a person
 * would. Handlers often change `me` or their own lists, so what a later request gets depends on
 * the earlier ones. The tests are mostly about order: double presses, late answers, and data that
 * changed elsewhere.
 */
import type { DatingMe, DatingPrefs, DatingProfile } from "@contract/dating.ts"
import { beforeEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import { sleep } from "@/core/base/async.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import type { ApiOptions } from "@/core/net/api.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { DatingRoot } from "./dating-root.tsx"

type Answer = (options: ApiOptions) => unknown
/**
 * Keys are the method and the path without its query, such as "GET /api/dating/deck". A handler
 * stays for the tests that follow until it is replaced.
 */
const service: Record<string, Answer> = {}
const asked: string[] = []

// Vitest lifts this call above the imports. That works with `service` and `asked` because they are
// touched when `api` is called, not when the module is mocked. The other exports stay real.
vi.mock("@/core/net/api.ts", async (load) => ({
  ...(await load<object>()),
  api: async (path: string, options: ApiOptions = {}) => {
    // Kept with its query, which the lookup below cuts off, so that a test can check what was
    // excluded from a deck.
    asked.push(path)
    // A request without a handler resolves to undefined and does not fail. What a handler throws
    // rejects the call, just as an error of the server would.
    return service[`${options.method ?? "GET"} ${path.split("?")[0]}`]?.(options)
  },
}))
vi.mock("@/core/net/uploads.ts", async (load) => ({
  ...(await load<object>()),
  apiBlob: async () => new Blob(),
}))

const SWITCHES = { active: true, hide_from_contacts: false, incognito: false }
let me: DatingMe

beforeEach(() => {
  asked.length = 0
  // A fresh object each time, since tests assign to its fields and even replace it.
  me = {
    profile: {
      ...SWITCHES,
      user_id: 1,
      photos: [],
      plus: false,
      plus_until: null,
      boosted: false,
      boosted_until: null,
      likes_unlocked: false,
    },
    user: { id: 1, username: "me", display_name: "Я", gender: "f", city: "Тула", city_temporary: false },
    photos: [],
    prices: {
      superlike: 1,
      intro: 2,
      boost: 3,
      boost_minutes: 30,
      likes_unlock: 1,
      plus: 6,
      plus_days: 30,
      free_likes_day: 30,
      premium_supers_week: 3,
    },
    prefs: null,
    blockers: [],
    publishable: true,
  }
  // Reads the variable when asked, so a test that assigns another `me` changes the next answer.
  service["GET /api/dating/me"] = () => me
})

const show = () => {
  // Just the parts of the store given here exist, hence the cast; `on` has to return a function
  // that ends the subscription.
  const app = { user: { id: 1, username: "me" }, chats: [], on: () => () => {} }
  return render(
    <AppContext value={createStore(() => app) as unknown as AppStore}>
      <ToastProvider>
        <div style={{ display: "flex", height: 700 }}>
          <DatingRoot onOpenChat={() => {}} onOpenProfile={() => {}} />
        </div>
      </ToastProvider>
    </AppContext>,
  )
}
/**
 * A string must match the whole name, while a pattern such as /^Вернуть/ finds the undo button,
 * whose full title is longer.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true })

test("who is being read stays, one press takes one person, and other filters deal other people", async () => {
  const batches = [["Анна", "Борис", "Вера"], ["Глеб", "Вера", "Борис"], ["Дина"]]
  // The id is the code of the first letter, so the same name in two batches is the same person.
  const person = (name: string): DatingProfile => ({ user_id: name.charCodeAt(0), display_name: name, photos: [] })
  const limits = { likes_left: 7, free_supers_left: 0 }
  // `batches` shrinks by one with each deck asked for, so its length tells how many were dealt. A
  // fourth request would fail here.
  service["GET /api/dating/deck"] = () => ({ cards: batches.shift()!.map(person), limits })
  const judged: unknown[] = []
  service["POST /api/dating/swipe"] = ({ body }) => {
    judged.push(body)
    return { limits: { ...limits, likes_left: 5 } }
  }
  service["PUT /api/dating/prefs"] = ({ body }) => ({ ...me, prefs: body as DatingPrefs })
  await show()
  await expect.element(page.getByRole("heading", { name: "Анна" })).toBeVisible()
  // The second click comes while the first is still being handled and must not judge Борис, who is
  // next.
  await button("Нравится").dblClick()
  await expect.element(page.getByRole("heading", { name: "Борис" })).toBeVisible()
  // With Анна gone two cards are left, which is few enough to load the second batch. It begins
  // with Глеб, yet Борис has to stay on top.
  await expect.poll(() => batches.length).toBe(1)
  // The swipe answered 5 and the decks say 7, so 7 at this point comes from the deck that was
  // loaded after the swipe.
  await expect.element(page.getByText("лайков: 7")).toBeVisible()
  await expect.element(page.getByRole("heading", { name: "Борис" })).toBeVisible()
  expect(judged).toEqual([{ to: "А".charCodeAt(0), kind: "like" }])

  await button("Фильтры").click()
  await button("Везде").click()
  await button("Сохранить").click()
  await expect.element(page.getByRole("heading", { name: "Дина" })).toBeVisible()
  const decks = asked.filter((path) => path.startsWith("/api/dating/deck"))
  expect(decks[0]).toBe("/api/dating/deck")
  // Excluded is the one who was judged, not those who were merely dealt. The first request has no
  // query because nobody had been seen.
  expect(decks.at(-1)).toBe(`/api/dating/deck?exclude=${"А".charCodeAt(0)}`)
})

test("two who come back wait one after the other, as long as they are looked for", async () => {
  const batches = ["АБВГДЕ", "ДЕЖЗИ"]
  const person = (name: string): DatingProfile => ({ user_id: name.charCodeAt(0), display_name: name, photos: [] })
  // Each letter is one person. Once both batches are used up, every further deck holds just К.
  service["GET /api/dating/deck"] = () => ({ cards: [...(batches.shift() ?? "К")].map(person), limits: undefined })
  service["POST /api/dating/swipe"] = () => ({})
  // The server gives back the latest pass first: Г was passed after В.
  const back = ["Г", "В"]
  service["POST /api/dating/undo"] = () => ({ card: person(back.shift()!) })
  service["PUT /api/dating/prefs"] = ({ body }) => ({ ...me, prefs: body as DatingPrefs })
  await show()
  const isShown = (name: string) => expect.element(page.getByRole("heading", { name, exact: true })).toBeVisible()
  const pass = async (name: string) => {
    await isShown(name)
    await button("Пропустить").click()
  }
  for (const name of "АБВГ") await pass(name)
  // After four passes Д and Е are left, so the second batch is fetched. Waiting for it here makes
  // sure that it does not arrive in the middle of the undo steps.
  await expect.poll(() => batches.length).toBe(0)
  await isShown("Д")
  await button(/^Вернуть/).click()
  await isShown("Г")
  await button(/^Вернуть/).click()
  // В came back last and lies on top of Г; when В is passed again, Г must follow before Д.
  await pass("В")
  await isShown("Г")
  await button("Фильтры").click()
  await button("Везде").click()
  await button("Сохранить").click()
  // New filters discard those who came back: Г was still waiting but may not fit any more.
  await isShown("К")
  // The last of all can come back, too.
  service["GET /api/dating/deck"] = () => ({ cards: [] })
  back.push("К")
  await pass("К")
  await expect.element(page.getByText("Пока никого")).toBeVisible()
  // The page without cards has its own undo button, shown because somebody has been seen.
  await button(/^Вернуть/).click()
  await isShown("К")
})

test("a first message that was taken back leaves the list when it is answered", async () => {
  const from: DatingProfile = { user_id: 2, display_name: "Анна", photos: [] }
  const likes = { intros: [{ id: 5, from, text: "Пойдём в горы?" }], likes: [], count: 0, unlocked: false, price: 1 }
  service["GET /api/dating/likes"] = () => ({ ...likes, sent_intros: [] })
  service["POST /api/dating/intros/5/accept"] = () => {
    // The intro is gone on the server although the call fails, so it leaves the screen only if the
    // list is read again after the error. The handler for the list copies `likes` on each call and
    // thus sees the change.
    likes.intros = []
    throw new Error("Сообщение уже не ждёт ответа")
  }
  await show()
  await button("Лайки").click()
  await button(/^Принять/).click()
  await expect.element(page.getByText("Сообщение уже не ждёт ответа")).toBeVisible()
  await expect.element(page.getByText("«Пойдём в горы?»")).not.toBeInTheDocument()
})

test("photos that were put in order on another device can be moved with the next press", async () => {
  me.photos = [{ id: "a" }, { id: "b" }]
  const elsewhere = { ...me, photos: [{ id: "b" }, { id: "c" }] }
  const orders: unknown[] = []
  service["POST /api/dating/photos/order"] = ({ body }) => {
    const { ids } = body as { ids: string[] }
    orders.push(ids.join(""))
    if (ids.includes("a")) throw new Error("Фото уже другие — попробуйте ещё раз")
    return { ...elsewhere, photos: ids.map((id) => ({ id })) }
  }
  await show()
  await button("Анкета").click()
  await expect.element(button("Раньше").nth(1)).toBeVisible()
  // From here on the server holds b and c while the page still shows a and b.
  me = elsewhere
  await button("Раньше").nth(1).click()
  await expect.element(page.getByText("Фото уже другие")).toBeVisible()
  await button("Раньше").nth(1).click()
  // The first press sends "ba" and is refused because a no longer exists. The second can send "cb"
  // only if the page has taken over the new photos after the refusal.
  await expect.poll(() => orders).toEqual(["ba", "cb"])
})

test("quick changes of the own card all hold, however slow the first answer is", async () => {
  me.photos = [{ id: "a" }, { id: "b" }, { id: "c" }]
  // The first answer would come last.
  const waits = [150, 0, 150, 0]
  service["POST /api/dating/photos/order"] = async ({ body }) => {
    await sleep(waits.shift() ?? 0)
    me = { ...me, photos: (body as { ids: string[] }).ids.map((id) => ({ id })) }
    return me
  }
  service["PUT /api/dating/me"] = async ({ body }) => {
    await sleep(waits.shift() ?? 0)
    me = { ...me, profile: { ...me.profile!, ...(body as object) } }
    return me
  }
  await show()
  await button("Анкета").click()
  await expect.element(button("Раньше").nth(2)).toBeVisible()
  // Native clicks follow each other at once, with no new lookup in between. The button moves along
  // with photo c: "abc" becomes "acb" and then "cab".
  const last = button("Раньше").nth(2).element() as HTMLElement
  last.click()
  last.click()
  await expect.poll(() => me.photos.map(({ id }) => id).join("")).toBe("cab")

  const pause = page.getByRole("switch", { name: "Пауза анкеты" })
  // Three presses from an active card end in a pause: false, true, false.
  for (const _ of [1, 2, 3]) await pause.click()
  await expect.element(pause).toBeChecked()
  // An empty `waits` shows that at least four requests have arrived. The switch is checked again
  // afterwards, since a late answer must not turn it back.
  await expect.poll(() => [me.profile?.active, waits.length]).toEqual([false, 0])
  await expect.element(pause).toBeChecked()
})
