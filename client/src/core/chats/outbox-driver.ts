import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { listen, raise } from "../base/window-events.ts"
import { fetchChatKey } from "../vault/chat-keys.ts"
import { openFile } from "../vault/file-sealer.ts"
import { storeMedia } from "../vault/media-vault.ts"
import { loadConversation, type QueuedMessage } from "./conversation-link.ts"

const FIRST_MS = 2500
const PERIOD_MS = 30_000

/** The server may hold the file only until it is delivered, so the sender keeps a copy of their own. */
async function keepFile(item: QueuedMessage, message: Message, chats: Chat[]) {
  if (item.kind !== "form" || !item.file || !message.id || item.fields?.once) return
  const chat = chats.find(({ id }) => id === item.chat_id)
  const key = chat && (await fetchChatKey(chat))
  if (!key) return
  const mime = item.mime || "application/octet-stream"
  await storeMedia(message.id, await openFile(key, item.file, mime), mime, item.chat_id)
}

/** Sends what waits on this device: soon after the start, every half a minute and whenever the network is back. */
export function driveOutbox(getChats: () => Chat[]): () => void {
  let stopped = false

  const flush = async () => {
    if (!navigator.onLine) return
    const conversation = await loadConversation()
    // Signed out while the code was loading: these messages must not go out under the next account.
    if (stopped) return
    await conversation.flushOutbox({
      onSent(item, message) {
        raise("vm:outbox-sent", { chat_id: item.chat_id, client_id: item.client_id, message })
        return keepFile(item, message, getChats()).catch(() => {})
      },
      onRefused({ chat_id, client_id }, error: Error & { code?: string }) {
        raise("vm:outbox-refused", { chat_id, client_id, error: error.message, code: error.code })
      },
    })
  }
  const run = () => void flush().catch(() => {})

  const first = setTimeout(run, FIRST_MS)
  const period = setInterval(run, PERIOD_MS)
  const off = listen("vm:socket-connect", run)
  // A short break can leave the socket standing.
  window.addEventListener("online", run)
  return () => {
    stopped = true
    clearTimeout(first)
    clearInterval(period)
    off()
    window.removeEventListener("online", run)
  }
}
