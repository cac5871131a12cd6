import type { MessageId } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"

/** As it was when the chat was opened. */
export interface Unread {
  /** How many of the newest messages of others are new. */
  unread: number
  /** The newest of them. */
  upTo: number
  myId: number
}

export interface UnreadPlace {
  /** The first unread message, as far as it is loaded; null without any. */
  anchor: MessageId | null
  /** More unread messages stand above the first one that is loaded. */
  isAbove: boolean
}

export function firstUnread(messages: readonly ChatMessage[], { unread, upTo, myId }: Unread): UnreadPlace {
  if (unread <= 0) return { anchor: null, isAbove: false }
  const others = messages.filter((message) => hasServerId(message) && message.id <= upTo && message.sender_id !== myId)
  const { id = null } = others[Math.max(0, others.length - unread)] ?? {}
  return { anchor: id, isAbove: others.length < unread }
}

/**
 * How many of others came after the last message that I have read or written. Opened from a notification, a chat is
 * here before its new count. 0 when that message isn't loaded.
 */
export function newSinceRead(messages: readonly ChatMessage[], readUpTo: number, myId: number): number {
  const known = messages.filter(hasServerId)
  const last = known.findLastIndex(
    ({ id, sender_id, reads, meta }) =>
      id <= readUpTo ||
      sender_id === myId ||
      reads.some(({ user_id }) => user_id === myId) ||
      // Whoever talked has also read what stood above.
      meta.call?.status === "ended",
  )
  const news = last < 0 ? [] : known.slice(last + 1)
  // Notices and calls alone are nothing to catch up on, and some are never marked as read.
  return news.some(({ type, meta }) => type !== "system" && !meta.call) ? news.length : 0
}
