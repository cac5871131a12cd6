import type { MessageId } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"

/** The first of the `unread` newest messages of others; null without any. */
export function firstUnread(messages: readonly ChatMessage[], unread: number, myId: number): MessageId | null {
  if (unread <= 0) return null
  const others = messages.filter((message) => hasServerId(message) && message.sender_id !== myId)
  return others[Math.max(0, others.length - unread)]?.id ?? null
}
