import { type Conversation, createConversation } from "@/conversation/engine/conversation.ts"
import { flushOutbox, hasUnsent } from "@/conversation/engine/link.ts"
import { letters } from "@/conversation/engine/sealed-send.ts"
import { type ChatMessage, hasServerId } from "@/conversation/shared/message.ts"
import { previewText } from "@/conversation/shared/preview-text.ts"
import { setConversationLoader } from "@/core/chats/conversation-link.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { loadMessageMedia } from "@/core/vault/media-vault.ts"
import "./session-page.ts"

// Beside the session, one open chat without its screen.

const { vm } = window
let open: Conversation | null = null

const page = {
  flushOutbox,
  hasUnsent,
  /** Nothing waits for the chat's key: a restart loses none of it. */
  isSealed: () => letters.size === 0,
  download: (message: ChatMessage, key: ChatKey | null): Promise<Blob> =>
    hasServerId(message) ? loadMessageMedia(message, key, {}) : Promise.reject(new Error("Not sent yet")),
  get chat(): Conversation {
    if (!open) throw new Error("No chat is open")
    return open
  },
  openChat(chatId: number) {
    open?.stop()
    open = createConversation({ app: vm.store, chat: vm.chat(chatId)! })
    open.start()
  },
  /** Every message as its reader sees it; behind a "…" what is on its way, behind a "!" what failed. */
  lines: (): string[] =>
    page.chat.getState().messages.map((message) => {
      const mark = message.pending ? "…" : message.failed ? "!" : ""
      return previewText(message) + mark
    }),
  ids: () => page.chat.getState().messages.map(({ id }) => id),
  /** A file whose bytes can be told apart from any other's. */
  makeFile(name: string, mb: number): File {
    const part = crypto.getRandomValues(new Uint8Array(65_536))
    return new File(new Array(mb * 16).fill(part), name, { type: "application/zip" })
  },
}

declare global {
  interface Window {
    talk: typeof page
  }
}
window.talk = page
setConversationLoader(() => import("@/conversation/engine/link.ts"))
