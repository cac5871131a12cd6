import type { Chat } from "@contract/chat.ts"
import { parseServerTime } from "@/core/base/dates.ts"
import { isChatAdmin } from "../shared/chat-rights.ts"
import type { ChatMessage } from "../shared/message.ts"

/** Seconds until this person may write into the group again. */
export function slowModeLeft(chat: Chat, messages: readonly ChatMessage[], myId: number, now = Date.now()): number {
  if (chat.type !== "group" || !chat.slow_sec || isChatAdmin(chat)) return 0
  // What was refused doesn't count for the server.
  const counts = ({ sender_id, type, failed, netFail }: ChatMessage) =>
    sender_id === myId && type !== "system" && (!failed || netFail)
  const at = parseServerTime(messages.findLast(counts)?.created_at)?.getTime()
  // In the future it lies by a clock that is wrong: only the server can tell then.
  return at === undefined || at > now ? 0 : Math.max(0, Math.ceil(chat.slow_sec - (now - at) / 1000))
}
