import type { Message } from "@contract/message.ts"
import type { ChatKey } from "@/core/chat-keys.ts"
import type { ChatMessage } from "./message.ts"

/** Opens a message. Never throws: what can't be opened becomes an "error" payload. */
export function decodeMessage(_row: Message, _key: ChatKey | null): ChatMessage {
  throw new Error("not built yet")
}

/** The same with the quote of a reply: the one road from the server to the screen. */
export function mapMessage(_row: Message, _key: ChatKey | null): ChatMessage {
  throw new Error("not built yet")
}
