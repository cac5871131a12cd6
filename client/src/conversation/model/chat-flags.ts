import type { Chat } from "@contract/chat.ts"
import { isExchangeBot } from "@/core/chats/chat-list.ts"
import type { Gate } from "../engine/conversation.ts"
import { canInChat, isChatAdmin } from "../shared/chat-rights.ts"

/** What the screen derives from the chat and the reader's role. Plain values only: compared one by one. */
export interface ChatFlags {
  isGroup: boolean
  isBot: boolean
  isChannel: boolean
  isSaved: boolean
  /** With one other person. */
  isDirect: boolean
  /** The same, where gifts and deals have somebody to go to. */
  isPersonal: boolean
  isAdmin: boolean
  effectiveGate: Gate | null
  canWrite: boolean
  blockState: "blocked" | "blocked_by" | null
  /** The service's own bot. */
  serviceBot: boolean
  exchangeBot: boolean
  /** The service's staff desk. */
  adminFace: boolean
  /** The 18+ channel check. */
  moderationFace: boolean
}

interface Around {
  myId: number
  gate: Gate | null
  /** The chosen topic is for administrators. */
  topicClosed?: boolean
}

export function chatFlags(chat: Chat, { myId, gate, topicClosed = false }: Around): ChatFlags {
  const { type, peer } = chat
  const isGroup = type === "group"
  const isBot = type === "bot"
  const isChannel = type === "channel"
  const isSaved = Boolean(chat.saved)
  const isDirect = type === "direct" && !isSaved
  const isAdmin = isChatAdmin(chat)
  const effectiveGate = chat.banned ? "CHAT_BANNED" : gate
  const isClosed = effectiveGate !== null || Boolean(chat.bot_stopped) || (topicClosed && !isAdmin)
  const face = isBot ? peer?.face : undefined
  return {
    isGroup,
    isBot,
    isChannel,
    isSaved,
    isDirect,
    isPersonal: isDirect && Boolean(peer) && peer?.id !== myId,
    isAdmin,
    effectiveGate,
    canWrite: (!isChannel || Boolean(chat.can_post)) && canInChat(chat, "send") && !isClosed,
    blockState: chat.blocked ? "blocked" : chat.blocked_by ? "blocked_by" : null,
    serviceBot: isBot && peer?.username === "vellomirk",
    exchangeBot: isExchangeBot(chat),
    adminFace: face === "admin",
    moderationFace: face === "moderation",
  }
}
