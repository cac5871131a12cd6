/*
 * Checks the functions that join the server's messages with the copies still on their way. `row`
 * makes a server row, `server` opens rows through `mapRows` without a key, and `local` makes a
 * copy with a `tmp-` id; the order of a list is compared by its ids. Where nothing changed, `toBe`
 * asks for the very same object, since redrawing depends on identity.
 */
import type { Message } from "@contract/message.ts"
import { expect, test } from "vitest"
import type { ChatMessage, ServerChatMessage } from "../shared/message.ts"
import { addCopy, addMessage, addOlder, mapRows, mergeHistory, replaceMessage } from "./message-list.ts"

const row = (id: number, more: Partial<Message> = {}): Message => ({
  id,
  chat_id: 1,
  sender_id: 2,
  sender: { id: 2, username: "anna", display_name: "Анна" },
  type: "text",
  content: `№ ${id}`,
  meta: {},
  created_at: "2024-05-01 10:00:00",
  reads: [],
  reactions: [],
  ...more,
})
const server = (...ids: number[]) =>
  mapRows(
    ids.map((id) => row(id)),
    [],
    null,
  )
/**
 * Built on a server message so that `sender_id` is 2 as in `row`: `addMessage` matches a copy by
 * send id and sender together.
 */
const local = (client_id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  ...server(0)[0]!,
  id: `tmp-${client_id}`,
  client_id,
  pending: true,
  ...more,
})
const ids = (list: ChatMessage[]) => list.map(({ id }) => id)

test("an accepted message takes the place of its id, with the file that this device holds", () => {
  const localBlob = new Blob(["фото"])
  const list = [...server(1, 5), local("a", { localBlob }), local("b")]
  const accepted = server(3).map((message) => ({ ...message, meta: { client_id: "a" } }))[0]!
  const next = addMessage(list, accepted)
  expect(ids(next)).toEqual([1, 3, 5, "tmp-b"])
  expect(next[1]).toMatchObject({ client_id: "a", localBlob })
  // The copy is gone by now and id 3 is in the list, so the list itself comes back.
  expect(addMessage(next, accepted)).toBe(next)
  // Of a photo for a channel only this device knows the shape.
  const photo = { t: "image" as const, name: "", mime: "", text: "" }
  const external = { url: "/uploads/1", kind: "image", name: "1.webp" }
  const [post] = mapRows([row(6, { type: "text", meta: { client_id: "a", external } })], [], null)
  const shown = addMessage([local("a", { payload: { ...photo, w: 4, h: 3 } })], post!)
  expect(shown[0]!.payload).toMatchObject({ w: 4, h: 3, url: "/uploads/1", name: "1.webp" })
  // Somebody else's message with the same send id is not the copy's.
  expect(ids(addMessage(list, { ...accepted, sender_id: 9 }))).toEqual([1, 3, 5, "tmp-a", "tmp-b"])
})

test("what is on its way is shown once, in the order of writing, and not beside the message it became", () => {
  const at = (client_id: string, second: number) => local(client_id, { created_at: `2024-05-01T10:00:0${second}.000Z` })
  const list = [...server(1), at("b", 2)]
  // `a` of second 1 goes behind the last entry that is the server's or not younger, here message
  // 1, and so before `b`; `c` of second 3 goes last.
  const both = addCopy(addCopy(list, at("a", 1)), at("c", 3))
  expect(ids(both)).toEqual([1, "tmp-a", "tmp-b", "tmp-c"])
  expect(addCopy(both, at("a", 1))).toBe(both)
  const arrived = mapRows([row(7, { meta: { client_id: "a" } })], [], null)
  expect(addCopy(arrived, at("a", 1))).toBe(arrived)
  // Message 7 carries the send id of `a`, so that copy goes, and 7 is sorted in between 6 and 9.
  expect(ids(addOlder([...server(6, 9), at("a", 1), at("b", 2)], arrived))).toEqual([6, 7, 9, "tmp-b"])
})

test("a message from far above the list leaves no hole behind it", () => {
  const old = { ...server(3)[0]!, meta: { client_id: "a" } }
  const list = [...server(50, 51), local("a")]
  // With more history above, 3 on top of 50 would hide that 4 to 49 aren't loaded. The copy goes
  // all the same.
  expect(ids(addMessage(list, old, true))).toEqual([50, 51])
  expect(ids(addMessage(list, old, false))).toEqual([3, 50, 51])
})

test("a late answer doesn't undo a later edit", () => {
  const [first, second] = ["2024-05-01 10:00:01", "2024-05-01 10:00:02"].map(
    (edited_at) => mapRows([row(1, { edited_at, content: edited_at })], [], null)[0]!,
  )
  // A message without `edited_at` counts as the empty string, which sorts before any date.
  const list = replaceMessage(server(1), second!)
  expect(list[0]?.content).toBe(second!.content)
  expect(replaceMessage(list, first!)).toBe(list)
})

test("a page joins what is loaded; what is on its way stays", () => {
  const loaded = [...server(1, 2, 3), local("a", { localBlob: new Blob() }), local("b", { failed: "Нет связи" })]
  const page = mapRows([row(3), row(4, { meta: { client_id: "a" } })], loaded, null)
  expect(page[1]).toHaveProperty("localBlob")
  // The page starts at 3, so 1 and 2 are kept from before, 3 comes from the page, and 4 takes the
  // place of `a`.
  expect(ids(mergeHistory(loaded, page, { complete: false, gap: false }))).toEqual([1, 2, 3, 4, "tmp-b"])
  expect(ids(mergeHistory(loaded, page, { complete: false, gap: true }))).toEqual([3, 4, "tmp-b"])
  // An empty page that is the whole history removes 1 to 3; the copies stay.
  expect(ids(mergeHistory(loaded, [], { complete: true, gap: false }))).toEqual(["tmp-a", "tmp-b"])
})

test("what didn't change stays the same object, so that no row is drawn again", () => {
  const loaded = server(1, 2, 3)
  // Presence differs here but is left out of the comparison; only the new reaction on 3 makes a
  // new object.
  const sender = { ...row(1).sender, online: true, last_seen_at: "2024-05-01 11:00:00" }
  const again = [row(1, { sender }), row(2), row(3, { reactions: [{ emoji: "👍", count: 1, me: false }] })]
  const next: ServerChatMessage[] = mapRows(again, loaded, null)
  expect(next[0]).toBe(loaded[0])
  expect(next[1]).toBe(loaded[1])
  expect(next[2]).not.toBe(loaded[2])
  expect(mergeHistory(loaded, loaded, { complete: true, gap: false })).toBe(loaded)
})
