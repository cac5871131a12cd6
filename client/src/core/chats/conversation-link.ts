import type { Message } from "@contract/message.ts"
import type { ChatKey } from "../vault/chat-keys.ts"

/** A message that waits on this device until the server has taken it. */
export interface QueuedMessage {
  chat_id: number
  client_id: string
  /** "form" carries a file. */
  kind: string
  /** Sealed with the chat key. */
  file?: Blob
  /** Type of the plain file. */
  mime?: string
  fields?: Record<string, unknown>
}

export interface OutboxCallbacks {
  /** The item, with its file, is deleted after this. */
  onSent(item: QueuedMessage, message: Message): void | Promise<void>
  onRefused(item: QueuedMessage, error: Error): void
}

/** What core needs of the conversation, whose code is loaded when it is first used. */
export interface ConversationLink<Opened = unknown> {
  flushOutbox(callbacks: OutboxCallbacks): Promise<void>
  hasUnsent(): Promise<boolean>
  mapMessage(row: Message, key: ChatKey | null): Opened
  previewText(message: Opened): string
  setPendingJump(chatId: number, messageId: number): void
  addToDraft(chatId: number, text: string): void
}

let loader: (() => Promise<ConversationLink>) | null = null

/** Core imports no room, so the boot hands the import over. */
export function setConversationLoader(load: () => Promise<ConversationLink>): void {
  loader = load
}

export async function loadConversation(): Promise<ConversationLink> {
  if (!loader) throw new Error("no conversation in this build")
  return loader()
}
