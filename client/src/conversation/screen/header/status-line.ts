/*
 * Chooses the one text that stands under a chat's name. The checks go by precedence and the first
 * match returns, so a lost connection hides everything else, and typing shows only in chats that
 * none of the earlier checks caught.
 */
import type { Chat } from "@contract/chat.ts"
import { presenceText } from "@/core/base/dates.ts"
import type { ChatFlags } from "../../model/chat-flags.ts"
import { memberCountText, subscriberCountText } from "../../shared/chat-rights.ts"

interface Around {
  flags: ChatFlags
  offline: boolean
  /** Names of the others who are writing; "" for nobody. */
  typing: string
}

/** The line under the chat's name. */
export function statusLine(chat: Chat, { flags, offline, typing }: Around): string {
  const { peer, members_count } = chat
  if (offline) return "соединение…"
  if (flags.isSaved) return "заметки, файлы и пароли — только для вас"
  if (flags.adminFace) return "администрация Vellomirk"
  if (flags.moderationFace) return "проверка канала 18+"
  if (flags.isBot) return flags.exchangeBot ? "бот обменника · онлайн" : `бот · @${peer?.username ?? ""}`
  if (flags.isChannel) {
    const count = subscriberCountText(members_count ?? 0)
    return chat.username ? `${count} · @${chat.username}` : count
  }
  if (typing) return flags.isGroup ? `${typing} печатает…` : "печатает…"
  // A members_count of 0 is kept; only a missing one falls back to the loaded members.
  if (flags.isGroup) return memberCountText(members_count ?? chat.members?.length ?? 0)
  return peer ? presenceText(peer) : ""
}
