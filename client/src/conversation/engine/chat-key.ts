import type { Message } from "@contract/message.ts"
import { withTimeout } from "@/core/base/async.ts"
import { ApiError } from "@/core/net/api.ts"
import { type ChatKey, fetchChatKey, hasChatKey, localChatKey } from "@/core/vault/chat-keys.ts"
import { sameBytes } from "@/core/vault/key-store.ts"
import { openClosed } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"

const KEY_TIMEOUT_MS = 10_000

const isSame = (a: ChatKey, b: ChatKey) =>
  a.version === b.version && a.ring.length === b.ring.length && a.ring.every((key, i) => sameBytes(key, b.ring[i]!))

/** Holds the chat's key and opens what waited for it. */
export function holdChatKey(chat: OpenChat) {
  const held = () => chat.store.getState().chatKey

  const take = (key: ChatKey | null) => {
    if (!key) return
    const old = held()
    // Every photo on the screen is opened anew with another one.
    if (!old || !isSame(old, key)) chat.store.setState({ chatKey: key })
    chat.change((list) => openClosed(list, key))
  }

  /** Until what this device has of it was looked up. */
  let opening: Promise<void> | undefined

  const announced = () => chat.record().key?.key_version ?? 0
  /** The newest version that was asked for. One that this account can't open would be asked for at every change. */
  let asked = 0

  let running: Promise<void> | null = null
  /** Never fails. A key that comes too late for who waits for it is taken all the same. */
  const refresh = () => {
    const version = announced()
    const fetched = fetchChatKey(chat.record(), { timeout: KEY_TIMEOUT_MS }).then((key) => {
      asked = version
      take(key)
    })
    running = withTimeout(fetched, KEY_TIMEOUT_MS)
      .catch(() => {})
      .finally(() => {
        running = null
      })
    return running
  }

  const isBehind = ({ type, key_version = 1 }: Pick<Message, "type" | "key_version">) =>
    type === "e2e" && key_version > (held()?.version ?? 0)

  /** The answer on its way may be older than what asks for the key. */
  const refreshFor = async (needs: () => boolean) => {
    if (!chat.isSealed || !needs()) return
    await running
    if (needs()) await (running ?? refresh())
  }

  /** Versions asked for in this connection: this account may not have them at all. */
  const sought = new Set<number>()
  const isMissing = ({ type, key_version = 1 }: Pick<Message, "type" | "key_version">) =>
    type === "e2e" && !sought.has(key_version) && !held()?.versions.some(([version]) => version === key_version)

  /** A list of keys that didn't come leaves the chat's current one alone, which opens nothing of before. */
  const seekMissing = async (rows: Message[]) => {
    if (!rows.some(isMissing)) return
    await running
    const missing = rows.filter(isMissing)
    if (missing.length === 0) return
    for (const { key_version = 1 } of missing) sought.add(key_version)
    await (running ?? refresh())
  }

  return {
    /** First what this device has, then what the server has. */
    async open() {
      if (!chat.isSealed && !(await hasChatKey(chat.id))) return
      void refresh()
      opening = localChatKey(chat.record())
        .catch(() => null)
        .then((key) => {
          if (!held()) take(key)
        })
      await opening
    },
    /** Gets the keys that these messages need, when one is missing. */
    async openFor(rows: Message[]) {
      if (!chat.isSealed) return
      if (!held() || rows.some(isBehind)) await (running ?? refresh())
      // Nobody waits for these: what they open changes in the list.
      void seekMissing(rows)
    },
    /** With a new connection, what could not be had may come. */
    seekAgain: () => sought.clear(),
    /** A new message that can't be opened, or a newer key that the chat's record announces. */
    follow(row?: Message) {
      const isNews = () => announced() > Math.max(held()?.version ?? Number.POSITIVE_INFINITY, asked)
      return refreshFor(row ? () => isBehind(row) : isNews)
    },
    async require(): Promise<ChatKey> {
      // What waits for it goes out with the first key there is: what is written later must not be faster.
      await opening
      if (!held()) await (running ?? refresh())
      const key = held()
      if (!key) throw new ApiError("Ключ чата недоступен", { status: 409 })
      return key
    },
  }
}

export type ChatKeyHolder = ReturnType<typeof holdChatKey>
