import type { Chat } from "@contract/chat.ts"
import { sameData } from "../base/same-data.ts"
import { readJson, readKey, writeKey } from "../base/storage.ts"
import { getCachedUser } from "../net/session.ts"
import { transact } from "../vault/local-db.ts"
import { noTrace } from "../vault/lock-config.ts"

// The list of the last time. What the first screen shows can be read at once; writing all of a thousand chats there
// with every message would hold up the page.

const FIRST_KEY = "vm_chats_cache"
/** Of each kind: whichever tab was open last, it fills the screen. */
const FIRST_ROWS = 20
/** Characters. One long message must not make every write as slow as that of a thousand chats. */
const FIRST_ROOM = 200_000

/** Null when nothing usable is stored for this user. */
export function readFirstChats(userId: number): Chat[] | null {
  const cache = readJson<{ uid?: number; chats?: Chat[] }>(FIRST_KEY)
  return cache?.uid === userId && Array.isArray(cache.chats) ? cache.chats : null
}

/** Large groups would take all the room with their members. */
const withoutMembers = (chat: Chat): Chat => ({ ...chat, members: undefined, _readUpTo: undefined })
/** Nobody is online because they were when the chat was written. */
const withoutPresence = (chat: Chat): Chat => ({
  ...withoutMembers(chat),
  peer: chat.peer && { ...chat.peer, online: false },
})
/** One's own "last seen" stands in every chat, and is another one at every start. */
const NOT_KEPT = new Set(["members", "_readUpTo", "online", "last_seen_at", "seen_hidden"])

function writeFirstChats(userId: number, chats: readonly Chat[]): void {
  if (noTrace()) return void writeKey(FIRST_KEY, null)
  const counts: Partial<Record<string, number>> = {}
  const first: string[] = []
  let room = FIRST_ROOM
  for (const chat of chats) {
    const kind = chat.archived ? "archive" : chat.type
    counts[kind] = (counts[kind] ?? 0) + 1
    if (counts[kind] > FIRST_ROWS) continue
    const text = JSON.stringify(withoutMembers(chat))
    if (text.length > room) continue
    room -= text.length
    first.push(text)
  }
  const cache = `{"uid":${userId},"chats":[${first.join()}]}`
  // To look is quick, to store takes as long as all the rest.
  if (cache !== readKey(FIRST_KEY)) writeKey(FIRST_KEY, cache)
}

export function createChatCache(userId: number) {
  const prefix = `chat:${userId}:`
  const own = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
  /** As the database has them. */
  let stored = new Map<number, Chat>()

  const load = async () => {
    const chats: Chat[] = await transact(["kv"], (kv) => kv.getAll(own), "readonly")
    stored = new Map(chats.map((chat) => [chat.id, chat]))
  }
  let loading: Promise<void> | undefined
  const read = async () => {
    loading ??= load().catch(() => {})
    await loading
    return [...stored.values()]
  }

  return {
    /** All of them, in no order. */
    read,

    /** Only what has changed since the last time. In no-trace mode nothing stays. */
    async write(getChats: () => readonly Chat[]): Promise<void> {
      writeFirstChats(userId, getChats())
      await read()
      if (noTrace()) {
        stored = new Map()
        return transact(["kv"], (kv) => kv.delete(own))
      }
      const chats = getChats()
      const now = new Map(chats.map((chat) => [chat.id, chat]))
      const changed = chats.filter((chat) => !sameData(stored.get(chat.id), chat, NOT_KEPT))
      const gone = [...stored.keys()].filter((id) => !now.has(id))
      if (changed.length + gone.length > 0) {
        await transact(["kv"], async (kv) => {
          // Signed out or switched to no-trace mode while the database was on its way.
          if (getCachedUser()?.id !== userId || noTrace()) return
          const puts = changed.map((chat) => kv.put(withoutPresence(chat), prefix + chat.id))
          await Promise.all([...puts, ...gone.map((id) => kv.delete(prefix + id))])
        })
      }
      if (!noTrace()) stored = now
    },
  }
}
