import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import type { ComponentType } from "react"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import * as screens from "@/screens.ts"
import type { MediaBox } from "../shared/media-box.ts"
import type { ChatMessage } from "../shared/message.ts"
import type { StartCall } from "./header/group-call.ts"

interface OfChat {
  chat: Chat
  onClose: () => void
}

export interface ChatInfoProps extends OfChat {
  /** The chat was left or deleted. */
  onLeft: () => void
  initialView?: "stats"
  onCall?: StartCall
  onSearch?: () => void
  messages: ChatMessage[]
  chatKey: ChatKey | null
  onOpenMedia?: (box: MediaBox) => void
  onJump: (messageId: number) => void
}

/** What the open chat shows of other rooms, with what it gives them. */
export interface ConversationSlots {
  ChatInfoSheet: ComponentType<ChatInfoProps>
  ChannelInfoSheet: ComponentType<ChatInfoProps>
  /** A row whose handler is missing is not shown. */
  ChatActionsSheet: ComponentType<
    OfChat & {
      onSearch?: () => void
      onGift?: () => void
      onVideo?: () => void
      onVoice?: () => void
      onLive?: () => void
      onStats?: () => void
      onSelect?: () => void
      onReport?: () => void
    }
  >
  JoinRequestsSheet: ComponentType<OfChat>
  GiftPicker: ComponentType<{ open: boolean; onClose: () => void; peer: User; chatId: number }>
  LiveHostScreen: ComponentType<OfChat>
  LiveViewerScreen: ComponentType<OfChat>
  /** Without `onSticker` it offers no stickers. */
  EmojiPanel: ComponentType<{ onEmoji: (emoji: string) => void; onSticker?: (id: string) => void }>
  SponsoredPost: ComponentType<{ chat: Chat }>
}

/** Those that exist. What is missing has no button. */
export const slots = screens as Partial<ConversationSlots>
