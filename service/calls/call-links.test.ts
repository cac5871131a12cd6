import { afterAll, beforeAll, expect, test } from "vitest"
import type { CallCheck, CallLinkReply, CallLinksReply, CallRequestReply } from "../../contract/calls.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"

let all: Awaited<ReturnType<typeof openTestApp>>
beforeAll(async () => {
  all = await openTestApp()
})
afterAll(() => all.close())

test("eight come in by a link; revoked, it leaves them there and lets nobody else in", async () => {
  const people = Array.from({ length: 10 }, (_, i) => all.person(`guest${i}`))
  const [anna, boris, ninth, stranger] = [people[0]!, people[1]!, people[8]!, people[9]!]
  const { link } = await anna.call<CallLinkReply>("POST", "/api/call-links", { call_type: "audio" })
  const inCall = async () => (await anna.call<CallLinksReply>("GET", "/api/call-links")).links[0]?.in_call
  const enter = (who: Person) => who.emit("gcall:link", { token: link.token })
  const { chat_id } = (await enter(anna)) as { chat_id: number }
  const start = (who: Person) => who.emit("gcall:start", { chat_id, call_type: "audio" })
  // Whoever guesses the call's number isn't let in.
  await start(stranger)
  expect(await inCall()).toBe(0)
  for (const guest of people.slice(0, 8)) {
    expect(await enter(guest)).toMatchObject({ ok: true, chat_id })
    await start(guest)
  }
  expect(await enter(ninth)).toMatchObject({ error: "В звонке уже 8 человек" })

  await boris.call("DELETE", `/api/call-links/${link.token}`)
  expect(await inCall()).toBe(8)
  await anna.call("DELETE", `/api/call-links/${link.token}`)
  await people[7]!.emit("gcall:leave", { chat_id })
  expect(await enter(ninth)).toMatchObject({ error: "Ссылка больше не работает" })
  anna.hears()
  await boris.emit("gcall:rejoin", { chat_id })
  await start(boris)
  await boris.emit("gcall:leave", { chat_id })
  expect(anna.hears().at(-1)).toMatchObject({ event: "gcall:state", payload: { participants: { length: 6 } } })
})

test("who is refused asks once a day; the first answer counts, and a block ends it", async () => {
  const [anna, boris] = [all.person("anna"), all.person("boris")]
  await boris.call("POST", "/api/chats/direct", { user_id: anna.id, keys: boris.keyFor(anna, boris) })
  await anna.call("PATCH", "/api/privacy", { calls_audio: "nobody", calls_video: "nobody" })
  const ask = () =>
    boris.call<CallRequestReply>("POST", "/api/calls/requests", { user_id: anna.id, call_type: "audio" })
  const answer = (id: number, allow: boolean) =>
    anna.call<CallRequestReply>("POST", `/api/calls/requests/${id}/answer`, { allow })
  const mayCall = async () => (await boris.emit("call:check", { to_user_id: anna.id, call_type: "audio" })) as CallCheck

  expect(await mayCall()).toMatchObject({ ok: false, can_request: true })
  const { request } = await ask()
  expect(await mayCall()).toMatchObject({ request })
  expect(await ask()).toEqual({ already: true, request })
  await expect(boris.call("POST", `/api/calls/requests/${request!.id}/answer`, { allow: true })).rejects.toThrow()
  await answer(request!.id, false)
  expect(await answer(request!.id, true)).toMatchObject({ request: { status: "declined" } })
  expect(await mayCall()).toMatchObject({ ok: false })

  const again = await ask()
  await answer(again.request!.id, true)
  expect(await mayCall()).toMatchObject({ ok: true })
  expect(await ask()).toEqual({ allowed: true })

  await anna.call("POST", `/api/users/${boris.id}/block`)
  expect(await mayCall()).not.toHaveProperty("can_request")
  await expect(ask()).rejects.toMatchObject({ status: 403 })
})
