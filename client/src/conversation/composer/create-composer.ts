import type { PostAccess } from "@contract/message.ts"
import type { StoreApi } from "zustand/vanilla"
import type { SendOptions } from "../engine/conversation.ts"
import type { ChatMessage } from "../shared/message.ts"

export interface ComposerState {
  text: string
  replyTarget: ChatMessage | null
  edited: ChatMessage | null
  /** Who may read the next post of an 18+ channel; null: whoever reads the channel. */
  access: PostAccess | null
}

export interface Composer extends StoreApi<ComposerState> {
  startReply(message: ChatMessage): void
  startEdit(message: ChatMessage): void
  cancelReplyOrEdit(): void
  changeComposerText(text: string): void
  submitComposer(options?: { silent?: boolean }): void
  /** The reply part of what is sent. */
  replyOptions(): Pick<SendOptions, "replyToId" | "replyPreview">
}
