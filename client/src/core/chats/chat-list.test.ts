/*
 * Checks the pure functions that merge, sort and patch the chat list. Several checks use `toBe`,
 * because an unchanged chat has to come back as the same object, or its row would be drawn anew.
 * Lists are compared by their ids in sorted order: pins first, then the last message, then the
 * higher id.
 */
import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { afterEach, expect, test, vi } from "vitest"
import {
  applyPresenceToChat,
  createTouchLog,
  markRead,
  mergeChat,
  mergeChatList,
  putChat,
  sortChats,
} from "./chat-list.ts"

const message = (id: number, reads: number[] = []) =>
  ({ id, reads: reads.map((user_id) => ({ user_id, read_at: "2025-01-01 10:00:00" })) }) as Message
const chat = (id: number, fields: Partial<Chat> = {}): Chat => ({ id, type: "direct", name: `${id}`, ...fields })
const ids = (chats: Chat[]) => chats.map(({ id }) => id)

afterEach(() => vi.unstubAllGlobals())

test("the server's copy wins, but not over what this device has read or heard since", () => {
  const server = chat(1, { name: "new", unread: 3, last_message: message(120, [7]), delivered_id: 100 })
  const merge = (local: Partial<Chat>) => mergeChat(chat(1, local), server)

  // 120 reaches the last message, so nothing is unread; 119 falls one short, and the server's 3
  // stands.
  expect(merge({ _readUpTo: 120 })).toMatchObject({ name: "new", unread: 0, _readUpTo: 120 })
  expect(merge({ _readUpTo: 119 })).toMatchObject({ unread: 3, _readUpTo: 119 })
  expect(merge({ delivered_id: 110 }).delivered_id).toBe(110)
  expect(merge({ last_message: message(120, [7, 8]) }).last_message?.reads.map((read) => read.user_id)).toEqual([7, 8])
  // Marks on message 119 say nothing about 120, so user 8 isn't carried over.
  expect(merge({ last_message: message(119, [8]) }).last_message?.reads).toHaveLength(1)
  expect(mergeChat(undefined, server)).toBe(server)
  const same = structuredClone(server)
  expect(mergeChat(same, server)).toBe(same)
})

test("pinned chats stand on top, the latest pin first", () => {
  const chats = [
    chat(1, { last_message: message(500) }),
    chat(2, { pinned_at: "2025-01-01 10:00:00", last_message: message(1) }),
    chat(3, { pinned_at: "2025-03-01 10:00:00" }),
    chat(4),
    chat(5),
    chat(6, { last_message: message(600), pinned_at: "" }),
  ]
  // An empty `pinned_at` counts as unpinned, so 6 leads the rest by its message 600, before 1 with
  // 500; 5 and 4 have no message and go by the higher id.
  expect(ids(sortChats(chats))).toEqual([3, 2, 6, 1, 5, 4])
  expect(ids(chats)).toEqual([1, 2, 3, 4, 5, 6])
  expect(ids(putChat(chats, chat(4, { last_message: message(700) })))).toEqual([3, 2, 4, 6, 1, 5])
})

test("an answer doesn't undo what happened after the question", () => {
  const log = createTouchLog()
  // Gets number 1, and the mark below starts at 1: that isn't later, so the server's name wins for
  // this chat. The touches after the mark get 2 to 4.
  log.touch(1)
  const changedSince = log.mark()
  for (const id of [2, 3, 4]) log.touch(id)
  const now = [chat(1), chat(2, { name: "renamed" }), chat(4), chat(5)]
  // 3 was removed meanwhile, 4 is new, 5 has gone without an event.
  const answer = [chat(1, { name: "from the server" }), chat(2, { name: "old" }), chat(3)]
  const merged = mergeChatList(now, answer, changedSince)
  expect(ids(merged)).toEqual([4, 2, 1])
  expect(merged.map(({ name }) => name)).toEqual(["4", "renamed", "from the server"])
})

test("read marks of others go to the last message, my own to the counter", () => {
  const own = chat(1, { unread: 2, last_message: message(9) })
  const read = (user_id: number, message_ids: number[], from = own) =>
    markRead(from, { chat_id: 1, user_id, message_ids, read_at: "2025-01-01 10:00:00" }, 7)
  expect(read(7, [8])).toMatchObject({ unread: 2, _readUpTo: 8 })
  // The highest id, 9, reaches the last message and clears the counter; 8 alone left it at 2.
  expect(read(7, [8, 9])).toMatchObject({ unread: 0, _readUpTo: 9 })
  const inTopic = { chat_id: 1, user_id: 7, message_ids: [9], read_at: "2025-01-01 10:00:00", topic_id: 3 }
  expect(markRead(own, inTopic, 7)).toBe(own)
  // Message 8 isn't the last one, and marks of others are kept only there.
  expect(read(8, [8])).toBe(own)
  const seen = read(8, [9])
  expect(seen).toMatchObject({ unread: 2, last_message: { reads: [{ user_id: 8 }] } })
  // User 8 already has a mark on message 9, so the repeated event adds no second one.
  expect(read(8, [9], seen)).toBe(seen)
})

test("hidden presence takes the time away, in peers and members", () => {
  const peer = { id: 8, username: "a", display_name: "A", last_seen_at: "2025-01-01 10:00:00" }
  const own = chat(1, { peer, members: [peer] })
  const gone = { online: false, last_seen_at: null, seen_hidden: true }
  // The time sent along is ignored once `seen_hidden` is set.
  expect(applyPresenceToChat(own, { user_id: 8, online: false, last_seen_at: "x", seen_hidden: true })).toMatchObject({
    peer: gone,
    members: [gone],
  })
  // Without a time in the event, the known one stays.
  expect(applyPresenceToChat(own, { user_id: 8, online: true }).peer?.last_seen_at).toBe(peer.last_seen_at)
  expect(applyPresenceToChat(own, { user_id: 9, online: true })).toBe(own)
})
