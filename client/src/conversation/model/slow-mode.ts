import type { Chat } from "@contract/chat.ts"
import { parseServerTime } from "@/core/base/dates.ts"
import { isChatAdmin } from "../shared/chat-rights.ts"
import type { ChatMessage } from "../shared/message.ts"

/** Seconds until this person may write into the group again. */
export function slowModeLeft(chat: Chat, messages: readonly ChatMessage[], myId: number, now = Date.now()): number {
  if (chat.type !== "group" || !chat.slow_sec || isChatAdmin(chat)) return 0
  const last = messages.findLast(({ sender_id, type }) => sender_id === myId && type !== "system")
  const at = parseServerTime(last?.created_at)?.getTime()
  return at === undefined ? 0 : Math.max(0, Math.ceil(chat.slow_sec - (now - at) / 1000))
}
