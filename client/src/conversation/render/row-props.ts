import type { BotButton } from "@contract/message.ts"
import type { Point } from "@/core/ui/gestures.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaBox } from "../shared/media-box.ts"
import type { ChatMessage } from "../shared/message.ts"

/** What the rows ask of the screen; what is missing is not offered. One object for all rows: a new one redraws them. */
export interface RowActions {
  /** A touch that stayed, or a click for the context menu, and the bubble that it fell on. */
  onLongPress?(msg: ChatMessage, press: MouseEvent, bubble: HTMLElement): void
  onReact?(msg: ChatMessage, emoji: string, at: Point): void
  onDoubleTap?(msg: ChatMessage, at: Point): void
  onSwipeReply?: (msg: ChatMessage) => void
  onQuoteClick?(id: number): void
  onOpenMedia?(box: MediaBox): void
  onBotButton?(button: BotButton, msg: ChatMessage): void
  onCallBack?(type: string): void
  onSelect?(msg: ChatMessage): void
  onVote?(msg: ChatMessage, options: number[]): Promise<void>
  onClosePoll?(msg: ChatMessage): Promise<void>
  onRetry?(msg: ChatMessage): void
  onRemove?(msg: ChatMessage): void
  onUnlock?(msg: ChatMessage): void
  onSubscribe?(): void
  onComments?(msg: ChatMessage): void
  onHideTranslation?(msg: ChatMessage): void
}

export interface MessageRowProps {
  /** An album is its first part, with all of them in `albumItems`. */
  msg: ChatMessage
  mine: boolean
  actions: RowActions
  myId: number
  /** In groups only: texts that mention it stand out. */
  myUsername?: string | null
  chatKey: ChatKey | null
  isGroup?: boolean
  isChannel?: boolean
  isAdmin?: boolean
  /** This device's time zone, in minutes: in another one the rows tell other times, and are drawn anew. */
  zone?: number
  showSender?: boolean
  showAvatar?: boolean
  /** The message opens, closes a run of one sender. */
  first?: boolean
  last?: boolean
  delivered?: boolean
  /** A jump has led here. */
  highlighted?: boolean
  /** The message menu is open for it. */
  picked?: boolean
  /** The system's own text selection works in it. */
  textPick?: boolean
  selecting?: boolean
  selected?: boolean
  translation?: "busy" | { text: string; from: string } | null
  topicTag?: { title: string; color: string } | null
}
