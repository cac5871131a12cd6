import { afterAll, expect, test } from "vitest"
import type { SubscribeReply } from "../../contract/channels.ts"
import type { Chat, ChatReply } from "../../contract/chat.ts"
import type { MessagesReply } from "../../contract/message.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"
import { balanceOf, MILLION } from "../people/balances.ts"
import { chatStore } from "./chat-store.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const VLM = (user: { id: number }) => balanceOf(app, user.id) / MILLION
const post = (who: Person, chat: Chat, content: string, more = {}) => who.say(chat, { type: "text", content, ...more })
const edit = (who: Person, chat: Chat, fields: Record<string, string>) => {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.set(name, value)
  return who.call<ChatReply>("PATCH", `/api/channels/${chat.id}`, form).then((reply) => reply.chat)
}

async function openChannel() {
  const [ann, bob] = [person(`ann${app.state.nextId("t")}`), person(`bob${app.state.nextId("t")}`)]
  const { chat } = await ann.call<ChatReply>("POST", "/api/channels", { name: "18+", is_public: true, adult: true })
  const join = () => bob.call<ChatReply>("POST", `/api/channels/${chat.id}/join`, {})
  await expect(join()).rejects.toMatchObject({ code: "ADULT_PENDING" })
  app.clock.advance(600_000)
  await expect(join()).rejects.toMatchObject({ code: "ADULT_CONFIRM" })
  await bob.call("POST", "/api/profile/adult-confirm")
  await join()
  return { ann, bob, chat }
}

test("a paid album is withheld on every way, and sold whole at the price that was confirmed", async () => {
  const { ann, bob, chat } = await openChannel()
  const album = { album: "a1", access_price: "3" }
  const [first] = [
    await post(ann, chat, "Секрет", album),
    await post(ann, chat, "Секрет второй", { ...album, album_i: 1 }),
  ]
  await ann.call("POST", `/api/chats/${chat.id}/pin`, { message_id: first.id })
  await post(ann, chat, "Ответ", { reply_to_id: first.id })
  await edit(ann, chat, { comments: "true" })
  await ann.call("POST", `/api/channels/${chat.id}/posts/${first.id}/comments`, { text: "Секрет в двух словах" })
  const seen = async () => JSON.stringify([await bob.history(chat), await bob.chat(chat.id), bob.hears()])
  expect(await seen()).not.toContain("Секрет")
  expect((await bob.history(chat))[0]).toMatchObject({ locked: { price: 3, kind: "text" }, content: "" })

  const unlock = (expected_price: number) =>
    bob.call<MessagesReply>("POST", `/api/messages/${first.id}/unlock`, { expected_price })
  await expect(unlock(2)).rejects.toMatchObject({ code: "PRICE_CHANGED" })
  const { messages } = await unlock(3)
  expect(messages.map(({ content, meta }) => [content, meta.paid])).toEqual([
    ["Секрет", true],
    ["Секрет второй", true],
  ])
  await unlock(3)
  // The rest of the album was still on its way.
  await post(ann, chat, "Секрет третий", { ...album, album_i: 2 })
  expect((await bob.history(chat)).at(-1)).toMatchObject({ content: "Секрет третий" })
  expect([VLM(bob), VLM(ann)]).toEqual([97, 102.1])
})

test("a subscription opens, adds up, and tells when it ends", async () => {
  const { ann, bob, chat } = await openChannel()
  await edit(ann, chat, { sub_price: "10", closed: "true" })
  await post(ann, chat, "Для своих")
  const contents = async () => (await bob.history(chat)).map(({ content }) => content)
  expect(await contents()).toEqual([""])
  const subscribe = () => bob.call<SubscribeReply>("POST", `/api/channels/${chat.id}/subscribe`, { expected_price: 10 })
  const once = await subscribe()
  const twice = await subscribe()
  expect(Date.parse(twice.until) - Date.parse(once.until)).toBe(30 * DAY)
  expect(await contents()).toEqual(["Для своих"])
  expect([VLM(bob), VLM(ann)]).toEqual([80, 114])
  // Also for who leaves and comes back.
  await bob.call("POST", `/api/channels/${chat.id}/leave`)
  await bob.call("POST", `/api/channels/${chat.id}/join`, {})
  expect(await contents()).toEqual(["Для своих"])
  bob.hears()
  app.clock.advance(61 * DAY)
  expect(bob.hears()).toMatchObject([{ event: "chat:updated", payload: { sub_until: null } }])
  expect(await contents()).toEqual([""])
})

test("a channel that is 18+ no more keeps nobody out, and is reviewed again before it is", async () => {
  const { ann, bob, chat } = await openChannel()
  await edit(ann, chat, { sub_price: "10", private_price: "3", closed: "true" })
  await bob.call("POST", `/api/channels/${chat.id}/leave`)
  await edit(ann, chat, { adult: "false" })
  await bob.call("POST", `/api/channels/${chat.id}/join`, {})
  expect(await bob.chat(chat.id)).toMatchObject({ closed: false, sub_price: 0, private_price: 0 })
  await bob.call("POST", `/api/channels/${chat.id}/leave`)
  expect(await edit(ann, chat, { adult: "true" })).toMatchObject({ adult_status: "pending" })
})

test("a banned channel can be left", async () => {
  const { bob, chat } = await openChannel()
  chatStore(app).chats.get(chat.id)!.banned = {}
  await bob.call("POST", `/api/channels/${chat.id}/leave`)
  expect(await bob.chat(chat.id)).toBeUndefined()
})

test("people, channels and groups don't take each other's names", async () => {
  const cat = person("murka_cat")
  await expect(
    cat.call("POST", "/api/channels", { name: "Кошки", username: "Murka_Cat", is_public: true }),
  ).rejects.toMatchObject({ code: "TAKEN" })
})
