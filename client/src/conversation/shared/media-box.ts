import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaMessage } from "./message.ts"

/** What the viewer shows: a photo or a video among those that can be leafed through. */
export interface MediaBox {
  list: MediaMessage[]
  index: number
  chatKey: ChatKey | null
}
