import type { Chat } from "@contract/chat.ts"

/** May the user choose when the chat's messages delete themselves? */
export const canSetTtl = (_chat: Chat) => false
