import type { Chat } from "@contract/chat.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaBox } from "./media-box.ts"
import type { ChatMessage } from "./message.ts"

/** What the open chat gives the sheet that tells about it. */
export interface ChatInfoProps {
  chat: Chat
  onClose: () => void
  /** The chat was left or deleted. */
  onLeft: () => void
  initialView?: "stats"
  onCall?: (chat: Chat, type: "audio" | "video" | "voice") => void
  onSearch?: () => void
  messages: ChatMessage[]
  chatKey: ChatKey | null
  onOpenMedia?: (box: MediaBox) => void
  onJump: (messageId: number) => void
}
