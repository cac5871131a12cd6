import type { Message } from "@contract/message.ts"
import type { ChatKey } from "../vault/chat-keys.ts"
import type { AppStore } from "./app-store.ts"

/** What core needs of the conversation, whose code is loaded when it is first used. */
export interface LoadedConversation<Opened = unknown> {
  /** Sends what waits on this device. */
  flushOutbox(): Promise<void>
  /** Goes on with money that its chats have not heard of. */
  sendLateMoney(app: AppStore): Promise<void>
  /** The chat is gone: nothing of it waits any more. */
  forgetSends(chatId: number): Promise<void>
  hasUnsent(): Promise<boolean>
  mapMessage(row: Message, key: ChatKey | null): Opened
  previewText(message: Opened): string
  setPendingJump(chatId: number, messageId: number): void
  addToDraft(chatId: number, text: string): void
  /** The message is gone: nothing that was written from its words stays. */
  forgetEdit(chatId: number, messageId: number): void
}

let loader: (() => Promise<LoadedConversation>) | null = null

/** Core imports no area, so the boot hands the import over. */
export function setConversationLoader(load: () => Promise<LoadedConversation>): void {
  loader = load
}

export async function loadConversation(): Promise<LoadedConversation> {
  if (!loader) throw new Error("no conversation in this build")
  return loader()
}
