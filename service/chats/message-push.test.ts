/*
 * Runs the real service against a fake push service and checks which browsers are notified, with
 * what words and whether silently. The first test follows one growing scene through a direct chat
 * and a group, the second a call that ends unanswered or is answered. Every expected push has to
 * be taken with `news` before the next step, because both tests share one list of received pushes.
 */
import type { ChatCreatedReply } from "@contract/chat.ts"
import { afterAll, expect, test } from "vitest"
import { openPushService } from "../../tests/fakes/push-service.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { HOUR } from "../base/clock.ts"
import { pushTokens } from "../people/push.ts"

const service = await openTestApp()
const pushes = await openPushService()
afterAll(async () => {
  service.close()
  await pushes.close()
})

const subscribe = (person: Person, name: string) =>
  person.call("POST", "/api/push/token", { platform: "web", token: JSON.stringify(pushes.subscription(name)) })

/** What has come to the browsers since the last look, once as much has come. */
async function news(count: number) {
  // Waits, as pushes may arrive after the call that caused them has returned. The count must match
  // exactly, so a push that nobody took earlier makes the next look fail.
  await expect.poll(() => pushes.received.length).toBe(count)
  // They go out side by side.
  const all = pushes.received.splice(0).sort((a, b) => a.to.localeCompare(b.to))
  return all.map(({ to, payload }) => ({ to, ...payload }))
}

test("a new message notifies its readers' browsers by the sender's or the group's name, and says no more", async () => {
  const [anna, boris, clara] = ["Анна", "Борис", "Клара"].map((name) => service.person(name)) as [
    Person,
    Person,
    Person,
  ]
  // Boris has two browsers, so one message to him makes two pushes.
  for (const [person, name] of [
    [anna, "anna"],
    [boris, "phone"],
    [boris, "computer"],
    [clara, "clara"],
  ] as const) {
    await subscribe(person, name)
  }
  const keys = anna.keyFor(anna, boris)
  const { chat } = await anna.call<ChatCreatedReply>("POST", "/api/chats/direct", { user_id: boris.id, keys })
  await anna.say(chat)
  const notice = { title: "Анна", body: "Новое сообщение", data: { chat_id: chat.id, silent: false } }
  expect(await news(2)).toEqual([
    { to: "computer", ...notice },
    { to: "phone", ...notice },
  ])

  // A dead subscription is used once more and never again.
  pushes.forget("phone")
  await anna.say(chat, { silent: true })
  // Still two: the push to the forgotten "phone" reaches the fake service as well, and its refusal
  // is what ends the subscription.
  expect(await news(2)).toContainEqual({ to: "computer", ...notice, data: { chat_id: chat.id, silent: true } })
  // Four were subscribed and one is dropped. This may happen after the push was received, hence
  // the polling.
  await expect.poll(() => pushTokens(service.app).size).toBe(3)

  const members = { member_ids: [boris.id, clara.id], keys: anna.keyFor(anna, boris, clara) }
  const { chat: group } = await anna.call<ChatCreatedReply>("POST", "/api/chats/group", { name: "Дача", ...members })
  await boris.call("POST", `/api/chats/${group.id}/mute`, { until: "forever" })
  // Cuts HH:MM out of a stamp, the form in which quiet hours are compared.
  const inHours = (hours: number) => service.app.clock.stamp(hours * HOUR).slice(11, 16)
  // A window of an hour either side of now puts Clara in quiet hours whenever the test runs, even
  // when the window crosses midnight.
  await clara.call("PATCH", "/api/privacy", { notify_text: "hide", quiet_from: inHours(-1), quiet_to: inHours(1) })
  await anna.say(group)
  // Boris has muted the group and gets nothing. Clara gets the push without a title, since she
  // hides it, and silently.
  expect(await news(1)).toEqual([{ to: "clara", body: "Новое сообщение", data: { chat_id: group.id, silent: true } }])
  await clara.say(group, { mentions: [boris.id] })
  // The mention gets through Boris's mute, and only his living browser is reached.
  expect((await news(2)).map(({ to, title }) => [to, title])).toEqual([
    ["anna", "Дача"],
    ["computer", "Дача"],
  ])
})

test("a call that rings no more is told as missed, or quietly when it was answered", async () => {
  const [anna, boris] = [service.person("Анна"), service.person("Борис")]
  await subscribe(boris, "boris")
  const keys = anna.keyFor(anna, boris)
  const { chat } = await anna.call<ChatCreatedReply>("POST", "/api/chats/direct", { user_id: boris.id, keys })
  const ring = { to_user_id: boris.id, chat_id: chat.id, offer: { type: "offer", sdp: "" } }
  const told = async () => (await news(1)).map(({ title, body, data }) => [title, body, data?.silent])

  await anna.emit("call:invite", ring)
  expect(await told()).toEqual([["Анна", "Входящий звонок", undefined]])
  await anna.emit("call:hangup", ring)
  expect(await told()).toEqual([["Анна", "Пропущенный звонок", false]])

  await anna.emit("call:invite", { ...ring, call_type: "video" })
  // Takes the ring off the list, or the next look would find two pushes instead of one.
  await news(1)
  await boris.emit("call:reject", { to_user_id: anna.id })
  expect(await told()).toEqual([["Анна", "На видеозвонок уже ответили", true]])
})
