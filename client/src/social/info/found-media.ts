import { type ChatMessage, hasServerId, type MediaKind, type MediaMessage } from "@/conversation/shared/message.ts"
import { isMediaMessage } from "@/conversation/shared/payload.ts"
import { isViewOnce } from "@/conversation/shared/preview-text.ts"
import { linksIn } from "@/core/links/links.ts"

/** A media message that the server has. */
export type KeptMedia = MediaMessage & { id: number }

export interface FoundMedia {
  media: KeptMedia[]
  files: KeptMedia[]
  links: { link: string; message: ChatMessage }[]
  voice: KeptMedia[]
}

/** What a chat's gallery shows, newest first. `open`: the messages of the open chat, which know the latest changes. */
export function findMedia(loaded: readonly ChatMessage[], open: readonly ChatMessage[]): FoundMedia {
  const byId = new Map([...loaded, ...open].filter(hasServerId).map((message) => [message.id, message]))
  const all = [...byId.values()].filter((message) => !isViewOnce(message)).sort((a, b) => b.id - a.id)
  const of = (...kinds: MediaKind[]) =>
    all.filter((message): message is KeptMedia => isMediaMessage(message) && kinds.includes(message.payload.t))
  return {
    media: of("image", "video"),
    files: of("file"),
    links: all.flatMap((message) => linksIn(message.payload.text ?? "").map((link) => ({ link, message }))),
    voice: of("voice"),
  }
}
