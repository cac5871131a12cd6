import type { Chat } from "@contract/chat.ts"
import { isChatAdmin } from "./chat-rights.ts"

/** May the user choose when the chat's messages delete themselves? */
export const canSetTtl = (chat: Chat): boolean =>
  chat.type !== "bot" && !chat.service && (chat.type === "direct" || isChatAdmin(chat))
