import { REVIEW_MODE } from "@/core/base/config.ts"
import type { ChatMessage } from "./message.ts"

type Shown = Pick<ChatMessage, "meta" | "payload">

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', nbsp: " " }

export const stripHtml = (text: string): string =>
  text
    .replace(/<br\s*\/?>/gi, " ")
    .replace(/<\/?[a-z][^<>]*>/gi, "")
    .replace(/&(amp|lt|gt|quot|nbsp);/g, (_, name: string) => ENTITIES[name]!)
    .replace(/\s+/g, " ")
    .trim()

export const stripMarkdown = (text: string): string =>
  text
    // Also takes what only begins like a link: a text of nothing but brackets would hold up the chat list.
    .replace(/\[([^\]\n]+)(?:\]\(https?:\/\/[^\s)]+(\)?))?/gi, (all, label: string, end) => (end ? label : all))
    .replace(/(\*\*|__|\+\+|~~|\|\|)(?!\s)((?:(?!\1)[^\n])*?\S)\1/g, "$2")
    .replace(/`([^`\n]+)`/g, "$1")

/** Photos and videos that can be opened one time. */
export const isViewOnce = ({ meta, payload }: Shown): boolean =>
  Boolean(meta?.once || ("once" in payload && payload.once))

export const isSticker = (text: string) => /^::stk:[a-z0-9_-]+$/.test(text.trim())

/** One line for the chat list, quotes and notifications; empty for none. */
export function previewText(message: Shown | null | undefined): string {
  if (!message) return ""
  const { payload } = message
  if (isViewOnce(message)) {
    return payload.t === "video" ? "🎬 Видео · один просмотр" : "📷 Фото · один просмотр"
  }
  const caption = stripMarkdown(payload.text ?? "")
  switch (payload.t) {
    case "text":
      return isSticker(payload.text) ? "🦎 Стикер" : stripMarkdown(stripHtml(payload.text))
    case "system":
      return payload.text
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
