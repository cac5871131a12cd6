import type { MessageId } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"

/** As it was when the chat was opened. */
export interface Unread {
  /** How many of the newest messages of others are new. */
  unread: number
  /** The newest of them. */
  upTo: number
  /** When I had last read any message; empty when that isn't known. */
  readAt: string
  myId: number
}

export interface UnreadPlace {
  /** The first unread message, as far as it is loaded; null without any. */
  anchor: MessageId | null
  /** More unread messages stand above the first one that is loaded. */
  isAbove: boolean
}

const ownMark = ({ reads }: ChatMessage, myId: number) => reads.find(({ user_id }) => user_id === myId)

export const lastReadAt = (messages: readonly ChatMessage[], myId: number): string =>
  messages
    .map((message) => ownMark(message, myId)?.read_at ?? "")
    .sort()
    .at(-1) ?? ""

/** Whoever talked has also read what stood above. */
const isTakenCall = ({ meta }: ChatMessage) => meta.call?.status === "ended"
/** Whoever has declined a call knows of it, as the service does. */
const isNews = (message: ChatMessage) => !isTakenCall(message) && message.meta.call?.status !== "declined"

export function firstUnread(messages: readonly ChatMessage[], { unread, upTo, readAt, myId }: Unread): UnreadPlace {
  if (unread <= 0) return { anchor: null, isAbove: false }
  const others = messages.filter(
    (message) => hasServerId(message) && message.id <= upTo && message.sender_id !== myId && isNews(message),
  )
  // In a topic messages are read before older ones elsewhere. What has been marked since the opening is still news.
  const news = others.filter((message) => {
    const mark = ownMark(message, myId)
    return !mark || mark.read_at > readAt
  })
  const { id = null } = news[Math.max(0, news.length - unread)] ?? {}
  return { anchor: id, isAbove: others.length < unread }
}

/**
 * How many of others came after the last message that I have read or written. Opened from a notification, a chat is
 * here before its new count. 0 when that message isn't loaded.
 */
export function newSinceRead(messages: readonly ChatMessage[], readUpTo: number, myId: number): number {
  const known = messages.filter(hasServerId)
  const last = known.findLastIndex(
    (message) =>
      message.id <= readUpTo || message.sender_id === myId || Boolean(ownMark(message, myId)) || isTakenCall(message),
  )
  const news = last < 0 ? [] : known.slice(last + 1).filter(isNews)
  // Notices and calls alone are nothing to catch up on, and some are never marked as read.
  return news.some(({ type, meta }) => type !== "system" && !meta.call) ? news.length : 0
}
