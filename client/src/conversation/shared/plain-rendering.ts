import { htmlToPlain } from "@/core/links/links.ts"
import type { ChatMessage } from "./message.ts"

const lines = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join("\n")

/** What a message says, for a chat that knows no cards; empty for none. */
export function plainRendering({ payload, meta }: Pick<ChatMessage, "payload"> & Partial<ChatMessage>): string {
  switch (payload.t) {
    case "text":
      return meta?.parse_mode ? htmlToPlain(payload.text) : payload.text
    case "vlm":
      return `🪙 ${payload.amount} ${payload.asset || "VLM"}${payload.note && ` · ${payload.note}`}`
    case "giveaway":
      return `🧧 Раздача ${payload.total} USDT VLM`
    case "poll":
      return lines(`📊 ${payload.q}`, ...payload.options.map((option) => `• ${option}`))
    case "live":
    case "location": {
      const { lat, lon, title } = payload
      const hasPoint = lat !== undefined && lon !== undefined
      const map = `https://www.openstreetmap.org/?mlat=${lat}&mlon=${lon}#map=16/${lat}/${lon}`
      return lines(`📍 ${title || "Геопозиция"}`, hasPoint && map)
    }
    case "contact":
      return lines(`👤 ${payload.name}${payload.username ? ` @${payload.username}` : ""}`, payload.phone)
    default:
      return payload.text ?? ""
  }
}
