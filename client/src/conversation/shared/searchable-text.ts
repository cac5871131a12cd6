import type { MessagePayload } from "./message.ts"
import { isSticker } from "./preview-text.ts"

const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(" ")

/** What a search finds a message by; empty for none. */
export function searchableText(payload: MessagePayload): string {
  switch (payload.t) {
    case "text":
      return isSticker(payload.text) ? "" : payload.text
    case "poll":
      return joined(payload.q, ...payload.options)
    case "contact":
      return joined(payload.name, payload.username, payload.phone)
    case "location":
      return payload.title ?? ""
    case "file":
      return joined(payload.text, payload.name)
    case "image":
    case "video":
    case "voice":
      return payload.text
    default:
      return ""
  }
}
