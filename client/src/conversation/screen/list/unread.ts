import type { MessageId } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"

/** The first of the `unread` newest messages of others; null without any. */
export function firstUnread(messages: readonly ChatMessage[], unread: number, myId: number): MessageId | null {
  if (unread <= 0) return null
  const others = messages.filter((message) => hasServerId(message) && message.sender_id !== myId)
  return others[Math.max(0, others.length - unread)]?.id ?? null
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
