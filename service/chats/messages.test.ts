/*
 * Drives the message calls of a chat end to end through one shared service: sending and repeating,
 * history, marks, polls, uploads, files that vanish, auto-delete, slow mode and bots. Each test
 * starts with two new people in a new direct chat, and some put a group in its place, which
 * `sendForm` then uses. Time is moved by the service's own clock instead of waiting. Events are
 * checked through `hears`, which hands over what has come since it was last called, so a bare call
 * to it clears the list.
 */
import type { ChatCreatedReply } from "@contract/chat.ts"
import type { Message, PollState } from "@contract/message.ts"
import type { BotsFoundReply } from "@contract/user.ts"
import { afterAll, beforeEach, expect, test } from "vitest"
import { openTestApp, type Person, seal } from "../../tests/harness/service.ts"
import { endSession } from "../account/sessions.ts"

const service = await openTestApp()
afterAll(() => service.close())

/**
 * Raised before each test, because the service and its people outlive a single test.
 */
let names = 0
let anna: Person
let boris: Person
let chat: { id: number }
beforeEach(async () => {
  anna = service.person(`anna${++names}`)
  boris = service.person(`boris${names}`)
  const body = { user_id: boris.id, keys: anna.keyFor(anna, boris) }
  chat = (await anna.call<ChatCreatedReply>("POST", "/api/chats/direct", body)).chat
})

/**
 * Without a code only the status is compared, so a refusal may carry any code unnoticed.
 */
const refused = (status: number, code?: string) => expect.objectContaining(code ? { status, code } : { status })
const heardBy = (person: Person) => person.hears().map(({ event }) => event)
const form = (fields: Record<string, string | Blob>) => {
  const data = new FormData()
  for (const [name, value] of Object.entries(fields)) data.set(name, value)
  return data
}
/**
 * The given fields come last and replace the defaults. Each call makes a new `client_id`, so it
 * counts as a new message unless the test sets its own.
 */
const sendForm = (who: Person, fields: Record<string, string | Blob>) =>
  who
    .call<{ message: Message }>(
      "POST",
      `/api/chats/${chat.id}/messages`,
      form({ type: "e2e", content: seal(), client_id: seal(12), ...fields }),
    )
    .then(({ message }) => message)
const bytesOf = async (response: Response) => new Uint8Array(await response.arrayBuffer())

test("a repeated send gets the stored message, whatever has changed since", async () => {
  const text = { type: "e2e", content: seal(), client_id: "once" }
  anna.hears()
  boris.hears()
  // Both go out side by side with one `client_id`, so the second can't rely on the first having
  // been answered.
  const tries = await Promise.all([anna.say(chat, text), anna.say(chat, text)])
  expect(tries[0].id).toBe(tries[1].id)
  // One pair of events for two sends: the repeated one is not announced again.
  expect(heardBy(boris)).toEqual(["message:new", "chat:updated"])
  expect(heardBy(anna)).toEqual(["message:new", "chat:updated"])

  // Another person's send id is another message.
  expect((await boris.say(chat, text)).id).toBeGreaterThan(tries[0].id)
  await boris.call("POST", `/api/users/${anna.id}/block`)
  // The block would concern a new message, but this one is already stored, and the sender only
  // needs to learn that.
  expect((await anna.say(chat, { ...text, retry: true })).id).toBe(tries[0].id)
  await boris.call("DELETE", `/api/users/${anna.id}/block`)
  await anna.call("DELETE", `/api/messages/${tries[0].id}`)
  // A retry must not bring a deleted message back, so it is refused instead of being stored anew.
  // What remains in the history is the one from Boris.
  await expect(anna.say(chat, { ...text, retry: true })).rejects.toEqual(refused(410))
  expect(await anna.history(chat)).toHaveLength(1)
})

test("what a sealed chat refuses", async () => {
  await expect(anna.say(chat, { type: "text", content: "открытый текст" })).rejects.toEqual(refused(400))
  await expect(anna.say(chat, { content: "не запечатано" })).rejects.toEqual(refused(400))
  // The new chat is still at key version 1, and `checkSealed` takes nothing above the chat's own.
  await expect(anna.say(chat, { key_version: 2 })).rejects.toEqual(refused(400))
  // One character over the limit of 64 that `readFields` sets for ids.
  await expect(anna.say(chat, { client_id: "x".repeat(65) })).rejects.toEqual(refused(400))
  await expect(anna.say(chat, { album: "x".repeat(65) })).rejects.toEqual(refused(400))
  // Someone outside the chat gets 404, not 403, and so doesn't learn that it exists.
  await expect(service.person("stranger").say(chat)).rejects.toEqual(refused(404))
  expect(await boris.history(chat)).toEqual([])
})

test("history in pages, by date, without what one side hid", async () => {
  const sent: number[] = []
  for (let i = 0; i < 5; i++) sent.push((await anna.say(chat)).id)
  const ids = async (who: Person, query: string) => (await who.history(chat, query)).map(({ id }) => id)
  // Without `before` the page holds the newest messages, oldest first: the last two of five.
  expect(await ids(boris, "?limit=2")).toEqual(sent.slice(3))
  // The message named in `before` is not part of the page.
  expect(await ids(boris, `?limit=2&before=${sent[3]}`)).toEqual(sent.slice(1, 3))
  await boris.call("POST", `/api/messages/${sent[4]}/hide`)
  // The page is filled up past the hidden message, so Boris still gets two. Anna sees the hidden
  // one as before.
  expect(await ids(boris, "?limit=2")).toEqual(sent.slice(2, 4))
  expect(await ids(anna, "?limit=1")).toEqual([sent[4]])
  // Five were sent and the hidden one no longer counts, neither as unread nor as the last message.
  expect(await boris.chat(chat.id)).toMatchObject({ unread: 4, last_message: { id: sent[3] } })

  const at = (time: Date) => boris.call("GET", `/api/chats/${chat.id}/messages/at?t=${time.toISOString()}`)
  // Nothing is older than this moment, so the first message after it is given and marked as such.
  expect(await at(new Date(0))).toEqual({ id: sent[0], after: true })
  // For a moment in the future it is the last one before, and for Boris that is the fourth, as he
  // hid the fifth.
  expect(await at(new Date(Date.now() + 3_600_000))).toEqual({ id: sent[3], after: false })
})

test("delivered, read, reactions and votes reach each as they see it", async () => {
  // `quiz: 1` is the index of the right option. The answer only says that it is a quiz and keeps
  // `correct` null until the reader has voted.
  const poll = await anna.say(chat, { poll: { n: 3, multi: false, anon: false, quiz: 1 } })
  expect(poll.poll).toMatchObject({ quiz: true, correct: null, mine: [] })
  // An id beyond the last message is cut back, so the events below name the poll itself.
  await boris.call("POST", `/api/chats/${chat.id}/read`, { up_to_message_id: poll.id + 100 })
  expect(anna.hears().slice(-2)).toEqual([
    { event: "message:delivered", payload: { chat_id: chat.id, up_to: poll.id } },
    { event: "message:read", payload: expect.objectContaining({ user_id: boris.id, message_ids: [poll.id] }) },
  ])
  expect(await anna.chat(chat.id)).toMatchObject({
    delivered_id: poll.id,
    last_message: { reads: [{ user_id: boris.id }] },
  })
  expect(await boris.chat(chat.id)).toMatchObject({ unread: 0 })

  boris.hears()
  await boris.call("POST", `/api/messages/${poll.id}/react`, { emoji: "❤️" })
  await anna.call("POST", `/api/messages/${poll.id}/react`, { emoji: "👍" })
  await anna.call("POST", `/api/messages/${poll.id}/react`, { emoji: "❤️" })
  const reactions = (who: Person) => (who.hears().at(-1)!.payload as { reactions: unknown }).reactions
  // Anna's second reaction took the place of her first, so both now stand under one emoji.
  expect(reactions(boris)).toEqual([{ emoji: "❤️", count: 2, me: true }])
  // A null emoji takes the reaction back. The same event then says `me: true` to Anna and `me:
  // false` to Boris.
  await boris.call("POST", `/api/messages/${poll.id}/react`, { emoji: null })
  expect([reactions(anna), reactions(boris)]).toEqual([
    [{ emoji: "❤️", count: 1, me: true }],
    [{ emoji: "❤️", count: 1, me: false }],
  ])

  const vote = (options: number[]) =>
    boris.call<{ poll: PollState }>("POST", `/api/messages/${poll.id}/vote`, { options })
  // The poll allows a single choice.
  await expect(vote([0, 1])).rejects.toEqual(refused(400))
  expect((await vote([0])).poll).toMatchObject({ mine: [0], correct: 1, counts: [1, 0, 0], total: 1 })
  // Anna hears the new total, but not the right option, since she hasn't voted herself.
  expect(anna.hears().at(-1)?.payload).toMatchObject({ poll: { mine: [], correct: null, total: 1 } })
  // A vote in a quiz can't be changed once the right option has been shown.
  await expect(vote([1])).rejects.toEqual(refused(409))
})

test("an upload goes on where it stopped, belongs to its owner and is spent once", async () => {
  // Random bytes, so that a part stored in the wrong place would show in the comparison at the
  // end.
  const file = crypto.getRandomValues(new Uint8Array(3000))
  const { id } = await anna.call<{ id: string }>("POST", "/api/uploads", { size: file.length })
  const path = `/api/uploads/${id}`
  const put = (offset: number, end: number) => anna.call("PUT", `${path}?offset=${offset}`, file.slice(offset, end))
  expect(await put(0, 1000)).toEqual({ received: 1000 })
  // The offset must equal what has been received: neither the same part again nor one that leaves
  // a gap is taken.
  await expect(put(0, 1000)).rejects.toEqual(refused(409))
  await expect(put(2000, 3000)).rejects.toEqual(refused(409))
  await expect(boris.call("GET", path)).rejects.toEqual(refused(404))
  // An unfinished upload can't be sent, but the attempt does it no harm: it still stands at 1,000
  // and goes on.
  await expect(sendForm(anna, { upload_id: id })).rejects.toEqual(refused(409))
  expect(await anna.call("GET", path)).toEqual({ received: 1000 })
  expect(await put(1000, 3000)).toEqual({ received: 3000 })

  const fields = { upload_id: id, client_id: "big", ephemeral: "1" }
  const message = await sendForm(anna, fields)
  // The retry is recognised by its `client_id` before the spent upload matters. The send two lines
  // below has a new id and is refused.
  expect((await sendForm(anna, { ...fields, retry: "1" })).id).toBe(message.id)
  expect(await anna.call("GET", path)).toEqual({ received: 3000 })
  await expect(sendForm(anna, { upload_id: id })).rejects.toEqual(refused(409))

  // Called directly on the router, without a network, so a bare socket object has to be handed in.
  const response = await service.app.http.hono.request(message.file_url!, {}, { incoming: { socket: {} } })
  expect(response.headers.get("content-type")).toBe("application/octet-stream")
  expect(await bytesOf(response)).toEqual(file)
})

test("an ephemeral file goes only when everybody has it", async () => {
  const third = service.person(`third${names}`)
  const keys = anna.keyFor(anna, boris, third)
  chat = (await anna.call("POST", "/api/chats/group", { name: "Трое", member_ids: [boris.id, third.id], keys })).chat
  const message = await sendForm(anna, { ephemeral: "1", file: new Blob([new Uint8Array(10)]) })
  const purged = () => anna.hears().filter(({ event }) => event === "message:purged").length
  const has = (who: Person) => who.call("POST", `/api/messages/${message.id}/downloaded`)
  await has(boris)
  // Reported twice on purpose: one reader must not count as two.
  await has(boris)
  // Who leaves will fetch nothing any more.
  await third.call("POST", `/api/chats/${chat.id}/leave`)
  expect((await anna.history(chat))[0]?.file_url).toBe(message.file_url)
  // In no-trace mode the sender's device keeps nothing, whatever it says.
  const { logins } = service.app.accounts
  // Replaces the whole login record with the one field that matters here. While it is set, Anna's
  // own report doesn't remove the file; after it is gone, the same report does.
  logins.put({ id: anna.id, keep_media: true } as never)
  await has(anna)
  expect(purged()).toBe(0)
  logins.put({ id: anna.id } as never)
  await has(anna)
  expect(purged()).toBe(1)
  expect((await boris.history(chat))[0]).toMatchObject({ file_url: null, meta: { purged: true } })
})

test("an ephemeral file waits for the other devices of its sender and its readers", async () => {
  const { accounts, http } = service.app
  // A second session for each: the file now waits for four devices, not two.
  const [phone, laptop] = ([anna, boris] as const).map(
    ({ id }) => accounts.addSession({ user_id: id, device: "second", ip: "" }).session,
  )
  const message = await sendForm(anna, { ephemeral: "1", file: new Blob([new Uint8Array(10)]) })
  const path = `/api/messages/${message.id}/downloaded`
  const fileOf = async () => (await boris.history(chat)).at(-1)?.file_url
  for (const who of [anna, boris]) await who.call("POST", path)
  expect(await fileOf()).toBe(message.file_url)
  // `person.call` speaks for the first session, so the report of Anna's second device needs a
  // token of its own.
  const headers = { authorization: `Bearer ${accounts.accessToken(phone!)}` }
  await http.hono.request(path, { method: "POST", headers }, { incoming: { socket: {} } })
  expect(await fileOf()).toBe(message.file_url)
  // Boris's laptop never reported. Ending its session removes the last device waited for, and the
  // file goes at once.
  endSession(service.app, laptop!)
  expect(await fileOf()).toBeNull()

  // A device that never reports would hold the file for ever, so after eight days it no longer
  // counts.
  accounts.addSession({ user_id: boris.id, device: "forgotten", ip: "" })
  const next = await sendForm(anna, { ephemeral: "1", file: new Blob([new Uint8Array(10)]) })
  for (const who of [anna, boris]) await who.call("POST", `/api/messages/${next.id}/downloaded`)
  expect(await fileOf()).toBe(next.file_url)
  service.app.clock.advance(8 * 86_400_000)
  expect(await fileOf()).toBeNull()
})

test("a view counts when it is over, or a minute after the whole file went out", async () => {
  const bytes = new Uint8Array(300_000).fill(7)
  const sendOnce = async () => {
    const message = await sendForm(anna, { once: "image", file: new Blob([bytes]) })
    anna.hears()
    return { path: `/api/once/${message.id}`, message }
  }
  const { path, message } = await sendOnce()
  expect(message.file_url).toBe(path)
  await expect(anna.call("GET", path)).rejects.toEqual(refused(410))

  const broken = await boris.request("GET", path)
  // Breaking off means that the whole file never went out, so the minute doesn't start: 61 seconds
  // later it still opens.
  await broken.body!.cancel()
  service.app.clock.advance(61_000)
  // Not with `toEqual`: it looks at each of them for seconds.
  expect(Buffer.compare(await bytesOf(await boris.request("GET", path)), bytes)).toBe(0)
  // The answer may have been lost.
  expect(Buffer.compare(await bytesOf(await boris.request("GET", path)), bytes)).toBe(0)
  // Two full downloads and still no event: the sender is told only when the view is over.
  expect(anna.hears()).toEqual([])
  await boris.call("POST", `${path}/done`)
  expect(anna.hears()[0]).toMatchObject({ event: "message:once", payload: { user_id: boris.id } })
  await expect(boris.call("GET", path)).rejects.toEqual(refused(410, "ONCE_OPENED"))
  expect((await anna.history(chat))[0]).toMatchObject({ file_url: null, once_opened: [boris.id] })

  const second = await sendOnce()
  await bytesOf(await boris.request("GET", second.path))
  // The minute runs from the first full download and a second one doesn't extend it: 40 and 21
  // seconds make 61 since the first, though only 21 since the last.
  service.app.clock.advance(40_000)
  await bytesOf(await boris.request("GET", second.path))
  service.app.clock.advance(21_000)
  await expect(boris.call("GET", second.path)).rejects.toEqual(refused(410, "ONCE_OPENED"))
})

test("messages of a chat with auto-delete go when their time has come", async () => {
  // Sent before auto-delete was turned on, so it gets no end and must outlive the other.
  const kept = await anna.say(chat)
  await boris.call("PATCH", `/api/chats/${chat.id}/ttl`, { ttl: 86_400 })
  const going = await anna.say(chat)
  expect(going.expires_at).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
  // One second past the 86,400 that were set.
  service.app.clock.advance(86_401_000)
  expect((await boris.history(chat)).map(({ id }) => id)).toEqual([kept.id])
  expect(boris.hears().at(-1)).toMatchObject({ event: "chat:updated", payload: { last_message: { id: kept.id } } })
})

test("slow mode holds plain members back, but not the photos of one album", async () => {
  const keys = anna.keyFor(anna, boris)
  chat = (await anna.call("POST", "/api/chats/group", { name: "Медленно", member_ids: [boris.id], keys })).chat
  await anna.call("PATCH", `/api/groups/${chat.id}`, { slow_sec: 30 })
  await sendForm(boris, { album: "a", album_i: "0", file: new Blob(["1"]) })
  // Same album id as the message just before, so `checkPace` lets it through without a wait.
  await sendForm(boris, { album: "a", album_i: "1", file: new Blob(["2"]) })
  await expect(boris.say(chat)).rejects.toEqual(refused(429, "SLOW_MODE"))
  // Written while the wait is still on. That must succeed, because the pace counts only when the
  // message goes out.
  const later = { content: seal(), client_id: "later", send_at: new Date(service.app.clock.now() + 60_000) }
  await boris.call("POST", `/api/chats/${chat.id}/scheduled`, later)
  // Anna, as the group's administrator, may send twice in a row.
  await anna.say(chat)
  await anna.say(chat)
  // Exactly the 30 seconds of slow mode: the wait comes to 0 and Boris may write again.
  service.app.clock.advance(30_000)
  await boris.say(chat)
})

test("a bot answers, in plain text", async () => {
  const { bots } = await anna.call<BotsFoundReply>("GET", "/api/bots/find?q=%40vellomirk_ex")
  const opened = await anna.call<ChatCreatedReply>("POST", "/api/chats/direct", { user_id: bots[0]?.user_id })
  // A bot chat has no key, as its text is plain.
  expect(opened.chat).toMatchObject({ type: "bot", key: null })
  await anna.say(opened.chat, { type: "text", content: "меню" })
  // The bot's messages may come after the send has returned, so the history is polled until it
  // holds three.
  await expect.poll(() => anna.history(opened.chat)).toHaveLength(3)
  expect((await anna.history(opened.chat)).at(-1)).toMatchObject({ type: "text", sender_id: bots[0]?.user_id })
})
