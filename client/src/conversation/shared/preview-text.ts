import { REVIEW_MODE } from "@/core/base/config.ts"
import { type HtmlNode, hasMarkdown, markdownToHtml, parseSafeHtml } from "./markup.ts"
import type { ChatMessage } from "./message.ts"
import { LONGEST_LINE } from "./payload.ts"

type Shown = Pick<ChatMessage, "meta" | "payload">

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', nbsp: " " }

const stripHtml = (text: string): string =>
  text
    .replace(/<br\s*\/?>/gi, " ")
    .replace(/<\/?[a-z][^<>]*>/gi, "")
    .replace(/&(amp|lt|gt|quot|nbsp);/g, (_, name: string) => ENTITIES[name]!)
    .replace(/\s+/g, " ")
    .trim()

const wordsOf = ({ children }: HtmlNode): string =>
  children.map((child) => (typeof child === "string" ? child : wordsOf(child))).join("")

/** The words that the message shows. */
export const stripMarkdown = (text: string): string =>
  hasMarkdown(text) ? wordsOf(parseSafeHtml(markdownToHtml(text))) : text

/** Photos and videos that can be opened one time. */
export const isViewOnce = ({ meta, payload }: Shown): boolean =>
  Boolean(meta?.once || ("once" in payload && payload.once))

export const isSticker = (text: string) => /^::stk:[a-z0-9_-]+$/.test(text.trim())

/** One line for the chat list, quotes and notifications; empty for none. */
export const previewText = (message: Shown | null | undefined): string =>
  message ? lineOf(message).slice(0, LONGEST_LINE) : ""

function lineOf(message: Shown): string {
  const { payload } = message
  if (isViewOnce(message)) {
    return payload.t === "video" ? "🎬 Видео · один просмотр" : "📷 Фото · один просмотр"
  }
  const text = (payload.text ?? "").slice(0, LONGEST_LINE)
  const caption = stripMarkdown(text)
  switch (payload.t) {
    case "text":
      return isSticker(text) ? "🦎 Стикер" : stripMarkdown(stripHtml(text))
    case "system":
    case "gift":
    case "escrow":
      return text
    case "locked":
      return payload.locked.price && !REVIEW_MODE ? "🔒 Платный пост" : "🔒 Пост для подписчиков"
    case "image":
      return `📷 ${caption || "Фото"}`
    case "video":
      return payload.round ? "⚪ Видеосообщение" : `🎬 ${caption || "Видео"}`
    case "poll":
      return `📊 ${payload.q || "Опрос"}`
    case "location":
      return `📍 ${payload.title || "Геопозиция"}`
    case "live":
      return "📍 Геопозиция в реальном времени"
    case "contact":
      return `👤 ${payload.name || "Контакт"}`
    case "voice":
      return "🎤 Голосовое"
    case "file":
      return `📎 ${payload.name || "Файл"}`
    case "vlm":
      return `🪙 ${payload.amount} ${payload.asset || "VLM"}`
    case "giveaway":
      return `🧧 Раздача ${payload.total} USDT VLM`
    case "error":
      return "🔒 Сообщение"
    default:
      return ""
  }
}
