import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { loadMessageMedia } from "@/core/vault/media-vault.ts"
import { hasServerId, type MediaMessage } from "../shared/message.ts"

/** The file of a message: this device's own, else the store's, else the server's. */
export function messageFile(message: MediaMessage, chatKey: ChatKey | null): Promise<Blob> {
  if (message.localBlob) return Promise.resolve(message.localBlob)
  if (!hasServerId(message)) return Promise.reject(new Error("Файл недоступен"))
  return loadMessageMedia(message, chatKey, message.payload)
}
