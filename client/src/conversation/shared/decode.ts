import type { ExternalFile, Message, QuotedMessage } from "@contract/message.ts"
import { safeFileName } from "@/core/media/file-name.ts"
import { type ChatKey, decryptPayload } from "@/core/vault/chat-keys.ts"
import type { ChatMessage, MessagePayload, ReplyQuote } from "./message.ts"
import { cutPiles, isMediaKind, readPayload } from "./payload.ts"
import { previewText } from "./preview-text.ts"

type Sealed = Pick<Message, "type" | "content" | "meta"> & { locked?: Message["locked"] }

function externalPayload({ url, kind, name, mime = "", size }: ExternalFile, caption: string): MessagePayload {
  const lastPart = url.split(/[?#]/)[0]!.split("/").at(-1)!
  return { t: isMediaKind(kind) ? kind : "file", text: caption, url, name: safeFileName(name || lastPart), mime, size }
}

function open({ type, content, meta, locked }: Sealed, key: ChatKey | null): MessagePayload {
  // What is sealed is cleaned once it is open.
  const text = type === "e2e" ? (content ?? "") : cutPiles(content ?? "")
  if (type === "system") {
    if (meta?.gift) return { t: "gift", text, gift: meta.gift }
    if (meta?.escrow) return { t: "escrow", text, escrow: meta.escrow }
    return { t: "system", text }
  }
  if (locked) return { t: "locked", text: "", locked }
  if (meta?.external?.url) return externalPayload(meta.external, text)
  if (type === "text" && meta?.poll?.options) return { t: "poll", q: text, options: meta.poll.options }
  if (type !== "e2e") return { t: "text", text }
  return key ? readPayload(decryptPayload(key, text)) : { t: "error", text: "Нет ключа чата" }
}

/** Opens a message. Never throws: what can't be opened becomes an "error" payload. */
export const decodeMessage = (row: Message, key: ChatKey | null): ChatMessage => ({
  ...row,
  // Without one of these the record would bring down every screen that draws it.
  sender: row.sender ?? { id: row.sender_id, username: "", display_name: "" },
  meta: row.meta ?? {},
  reads: row.reads ?? [],
  reactions: row.reactions ?? [],
  payload: open(row, key),
})

function quote(quoted: QuotedMessage, key: ChatKey | null): ReplyQuote {
  const payload = open(quoted, key)
  const preview = previewText({ meta: quoted.meta, payload }) || (quoted.has_file ? "📎 Вложение" : "")
  return { id: quoted.id, name: quoted.sender_name || "", preview, payload }
}

/** The same with the quote of a reply: the one road from the server to the screen. */
export function mapMessage(row: Message, key: ChatKey | null): ChatMessage {
  const message = decodeMessage(row, key)
  return row.reply_to ? { ...message, replyTo: quote(row.reply_to, key) } : message
}
