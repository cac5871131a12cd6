import { htmlToPlain } from "@/core/links/links.ts"
import type { ChatMessage } from "./message.ts"
import { isMediaKind } from "./payload.ts"
import { isViewOnce, stripMarkdown } from "./preview-text.ts"

export const STICKER_PREFIX = "::stk:"

/** The text of a message, or what is written under its media, of an album under any part. */
export const captionOf = ({ payload, albumItems }: ChatMessage): string =>
  (albumItems ? albumItems.find((part) => part.payload.text)?.payload.text : payload.text) ?? ""

/** What can be copied, without marks; empty for none, and for what is to be read one time only. */
export function copyableText(message: ChatMessage): string {
  if (isViewOnce(message)) return ""
  const { payload, meta } = message
  const text = payload.t === "text" || isMediaKind(payload.t) ? captionOf(message) : ""
  if (text.startsWith(STICKER_PREFIX)) return ""
  return meta.parse_mode ? htmlToPlain(text) : stripMarkdown(text)
}
