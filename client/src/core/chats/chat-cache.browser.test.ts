/*
 * Runs the chat cache against the browser's real storage: a short list that can be read at once,
 * and the full one in IndexedDB. A new `createChatCache` remembers nothing, so reading through one
 * shows what the database holds. The last test feeds kept chats into the sync instead.
 */
import type { Chat } from "@contract/chat.ts"
import { beforeEach, expect, test, vi } from "vitest"
import { saveSession } from "../net/session.ts"
import { wipeAccountData } from "../vault/key-store.ts"
import { idb } from "../vault/local-db.ts"
import { saveNoTrace } from "../vault/lock-config.ts"
import { createChatCache, readFirstChats } from "./chat-cache.ts"
import { createChatSync } from "./chat-sync.ts"

const chat = (id: number, more: Partial<Chat> = {}): Chat => ({ id, type: "direct", name: `Чат ${id}`, ...more })
const ids = (chats: readonly Chat[] | null) => chats?.map(({ id }) => id).sort((a, b) => a - b)
const user = { id: 7, username: "anna", display_name: "Анна" }

beforeEach(async () => {
  await wipeAccountData()
  // `write` puts no chat into the database unless the signed-in user is the cache's own, here 7.
  saveSession({ user })
})

test("the first screen of every tab is there at once, the rest lies in the database", async () => {
  const group = chat(100, { type: "group", members: [user], members_count: 1, _readUpTo: 5 })
  const chats = [...Array.from({ length: 60 }, (_, index) => chat(index + 1)), group]
  await createChatCache(7).write(() => chats)
  // 20 of the 60 direct chats and the one group, since each kind has its own count.
  expect(readFirstChats(7)).toHaveLength(21)
  expect(readFirstChats(7)!.at(-1)).toEqual(chat(100, { type: "group", members_count: 1 }))
  expect(readFirstChats(8)).toBeNull()
  expect(ids(await createChatCache(7).read())).toEqual(ids(chats))
  expect(await createChatCache(8).read()).toEqual([])

  const long = "a".repeat(150_000)
  await createChatCache(7).write(() => [chat(1, { about: long }), chat(2, { about: long }), chat(3)])
  // Of 200,000 characters the first chat leaves under 50,000: the second is passed over, but the
  // short third still fits.
  expect(ids(readFirstChats(7))).toEqual([1, 3])
  expect(ids(await createChatCache(7).read())).toEqual([1, 2, 3])

  await wipeAccountData()
  expect(await idb.keys("kv")).not.toContainEqual(expect.stringContaining("chat:"))
})

test("only what has changed is written, and nothing in no-trace mode", async () => {
  const cache = createChatCache(7)
  const group = chat(2, { type: "group", members: [user] })
  const seen = (last_seen_at: string) => chat(6, { peer: { ...user, online: true, last_seen_at } })
  await cache.write(() => [chat(1), group, chat(3), seen("2026-01-01 10:00:00")])
  const put = vi.spyOn(IDBObjectStore.prototype, "put")
  await createChatCache(7).write(() => [chat(1), group, chat(4), seen("2026-01-01 11:00:00")])
  await cache.write(() => [chat(1), group, chat(4), seen("2026-01-01 12:00:00")])
  // Each cache writes only chat 4. The older one still remembers 3 and not 4, so it puts 4 again;
  // a later `last_seen_at` alone causes no write.
  expect(put.mock.calls.map(([, key]) => key)).toEqual(["chat:7:4", "chat:7:4"])
  put.mockRestore()
  const kept = await createChatCache(7).read()
  expect([ids(kept), kept.find(({ id }) => id === 6)?.peer?.online]).toEqual([[1, 2, 4, 6], false])

  await saveNoTrace(true)
  await cache.write(() => [chat(1), chat(5)])
  expect([readFirstChats(7), await createChatCache(7).read()]).toEqual([null, []])
  await saveNoTrace(false)
  // The no-trace write emptied what this cache remembers; otherwise chat 1 would look unchanged
  // and stay out of the database.
  await cache.write(() => [chat(1), chat(5)])
  expect(ids(await createChatCache(7).read())).toEqual([1, 5])
})

test("what was kept never covers what is known by now", async () => {
  let chats = [chat(1, { name: "Новое имя" }), chat(2)]
  const sync = createChatSync(
    () => chats,
    (change) => {
      chats = change(chats)
    },
  )
  const added = sync.addKept(Promise.resolve([chat(1), chat(2), chat(3)]))
  // Comes after `addKept` has taken its mark, so the kept copy of 2 is left out although the list
  // no longer has it.
  sync.drop(2)
  await added
  expect(chats.map(({ id, name }) => [id, name])).toEqual([
    [3, "Чат 3"],
    [1, "Новое имя"],
  ])
})
