import type { ChatCreatedReply } from "@contract/chat.ts"
import type { ScheduledListReply, ScheduledReply } from "@contract/scheduled.ts"
import { afterAll, beforeEach, expect, test } from "vitest"
import { openTestApp, type Person, seal } from "../../tests/harness/service.ts"
import { MINUTE } from "../base/clock.ts"

const service = await openTestApp()
afterAll(() => service.close())
const { clock } = service.app

let names = 0
let anna: Person
let boris: Person
let chat: { id: number }
beforeEach(async () => {
  anna = service.person(`later${++names}`)
  boris = service.person(`reader${names}`)
  const body = { user_id: boris.id, keys: anna.keyFor(anna, boris) }
  chat = (await anna.call<ChatCreatedReply>("POST", "/api/chats/direct", body)).chat
})

const inMinutes = (minutes: number) => new Date(clock.now() + minutes * MINUTE).toISOString()
const later = (more: object = {}) =>
  anna
    .call<ScheduledReply>("POST", `/api/chats/${chat.id}/scheduled`, {
      content: seal(),
      send_at: inMinutes(1),
      client_id: seal(12),
      ...more,
    })
    .then(({ scheduled }) => scheduled)
const waiting = (who = anna) =>
  who.call<ScheduledListReply>("GET", `/api/chats/${chat.id}/scheduled`).then(({ scheduled }) => scheduled)
const texts = async () => (await boris.history(chat)).map(({ content }) => content)

test("a message for later goes out once, whoever is faster: its time or the person", async () => {
  const content = seal()
  const { id } = await later({ content, client_id: "one" })
  // Its answer was lost, and the person chose another time.
  const again = await later({ content, client_id: "one", send_at: inMinutes(2) })
  expect(again.id).toBe(id)
  expect(await waiting(boris)).toEqual([])

  clock.advance(MINUTE + 1000)
  expect(await texts()).toEqual([])
  boris.hears()
  const sending = anna.call("POST", `/api/scheduled/${id}/send`)
  clock.advance(MINUTE)
  await Promise.all([sending, anna.call("POST", `/api/scheduled/${id}/send`)])
  clock.advance(MINUTE)
  expect(await texts()).toEqual([content])
  expect(boris.hears().map(({ event }) => event)).toEqual(["message:new", "chat:updated"])
  expect(await waiting()).toEqual([])
  // No success: the person may have meant the same words a second time.
  await expect(later({ content, client_id: "one" })).rejects.toMatchObject({ status: 409, code: "ALREADY_SENT" })
  clock.advance(2 * MINUTE)
  expect(await texts()).toEqual([content])
})

test("what is refused at its time stays with the person, what is called off never goes", async () => {
  const { id } = await later()
  await anna.call("DELETE", `/api/scheduled/${(await later()).id}`)
  await expect(boris.call("POST", `/api/scheduled/${id}/send`)).rejects.toMatchObject({ status: 404 })
  await boris.call("POST", `/api/users/${anna.id}/block`)
  anna.hears()
  clock.advance(2 * MINUTE)
  const reason = "Пользователь ограничил переписку с вами"
  const failure = { event: "scheduled:changed", payload: { chat_id: chat.id, failed: true, reason } }
  expect(anna.hears()).toEqual([failure])
  expect(await waiting()).toMatchObject([{ id, failed: reason }])
  await boris.call("DELETE", `/api/users/${anna.id}/block`)
  await anna.call("POST", `/api/scheduled/${id}/send`)
  expect(await texts()).toHaveLength(1)
  // An account that ends leaves its chats the same way.
  await later()
  await anna.call("DELETE", `/api/chats/${chat.id}`)
  clock.advance(2 * MINUTE)
  expect(await texts()).toHaveLength(1)
})

test("a reminder rings at its time, for the person alone", async () => {
  const message = await boris.say(chat)
  const body = { chat_id: chat.id, message_id: message.id }
  await expect(anna.call("POST", "/api/reminders", { ...body, at: inMinutes(-1) })).rejects.toMatchObject({
    status: 400,
  })
  await anna.call("POST", "/api/reminders", { ...body, at: inMinutes(1) })
  anna.hears()
  boris.hears()
  clock.advance(MINUTE + 1000)
  clock.advance(MINUTE)
  expect(anna.hears()).toEqual([{ event: "reminder", payload: { ...body, where: boris.user.display_name } }])
  expect(boris.hears()).toEqual([])
})

test("messages go by themselves after the chat's time", async () => {
  await anna.call("PATCH", `/api/chats/${chat.id}/ttl`, { ttl: 60 })
  await boris.say(chat)
  expect((await boris.chat(chat.id))?.ttl_sec).toBe(60)
  clock.advance(2 * MINUTE)
  expect(await texts()).toEqual([])
})
