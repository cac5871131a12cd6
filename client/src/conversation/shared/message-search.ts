import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { withoutExpired } from "@/core/chats/expiry.ts"
import { localChatKey } from "@/core/vault/chat-keys.ts"
import { transact } from "@/core/vault/local-db.ts"
import { noTrace } from "@/core/vault/lock-config.ts"
import { isBotOrChannel } from "./chat-rights.ts"
import { decodeMessage } from "./decode.ts"
import { isViewOnce } from "./preview-text.ts"
import { searchableText } from "./searchable-text.ts"

// The service can't read what is sealed: messages are looked for among those that this device keeps of each chat.

export interface FoundMessage {
  chatId: number
  id: number
  text: string
  /** The message's `created_at`. */
  at: string
}

const SEARCH_INDEX_TTL = 60_000
const SHORTEST = 2
/** What a snippet shows before the hit. */
const BEFORE_HIT = 24

let index: { at: number; items: Promise<FoundMessage[]> } | null = null

export function forgetSearchIndex(): void {
  index = null
}
onAccountWipe(forgetSearchIndex)

/** What deletes itself goes from this device too, whether or not its chat is opened again. */
const keptRows = (chatId: number): Promise<Message[]> =>
  transact(["messages"], async (messages) => {
    const rows = ((await messages.get(chatId)) ?? []) as Message[]
    const rest = withoutExpired(rows)
    if (rest !== rows) await messages.put(rest, chatId)
    return rest
  }).catch(() => [])

const withoutMarks = (text: string) =>
  text
    .replace(/<\/?[a-z][^<>]*>/gi, " ")
    .replace(/\*\*|__|\+\+|~~|\|\|/g, "")
    .replace(/\s+/g, " ")
    .trim()

async function buildSearchIndex(chats: readonly Chat[]): Promise<FoundMessage[]> {
  const items: FoundMessage[] = []
  for (const chat of chats) {
    if (chat.owner_service) continue
    const rows = await keptRows(chat.id)
    if (rows.length === 0) continue
    const key = isBotOrChannel(chat) ? null : await localChatKey(chat).catch(() => null)
    for (const row of rows) {
      if (row.type === "system") continue
      const message = decodeMessage(row, key)
      if (isViewOnce(message)) continue
      const text = withoutMarks(searchableText(message.payload))
      if (text) items.push({ chatId: chat.id, id: row.id, text, at: row.created_at })
    }
  }
  return items
}

/** The newest come first. Null in no-trace mode: nothing is kept that could be looked through. */
export async function searchMessages(
  chats: readonly Chat[],
  query: string,
  limit = 60,
): Promise<FoundMessage[] | null> {
  if (noTrace()) return null
  const wanted = query.trim().toLowerCase()
  if (wanted.length < SHORTEST) return []
  if (!index || Date.now() - index.at > SEARCH_INDEX_TTL) index = { at: Date.now(), items: buildSearchIndex(chats) }
  const items = await index.items
  return items
    .filter(({ text }) => text.toLowerCase().includes(wanted))
    .sort((a, b) => b.id - a.id)
    .slice(0, limit)
}

/** The part of a text around what was looked for. `hit`: where that begins in it; -1 when it isn't there. */
export function snippetOf(text: string, query: string, width = 70): { text: string; hit: number } {
  const at = text.toLowerCase().indexOf(query.trim().toLowerCase())
  if (at < 0) return { text: text.slice(0, width), hit: -1 }
  const start = Math.max(0, at - BEFORE_HIT)
  const end = start + width
  return {
    text: `${start > 0 ? "…" : ""}${text.slice(start, end)}${end < text.length ? "…" : ""}`,
    hit: at - start + (start > 0 ? 1 : 0),
  }
}
