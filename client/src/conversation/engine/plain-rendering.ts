import { htmlToPlain } from "@/core/links/links.ts"
import type { ChatMessage } from "../shared/message.ts"
import { hasPosition, mapLinks } from "./map-links.ts"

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
    case "location": {
      const map = hasPosition(payload) ? mapLinks(payload).find(({ id }) => id === "osm") : undefined
      return lines(`📍 ${payload.title || "Геопозиция"}`, map?.href)
    }
    case "contact":
      return lines(`👤 ${payload.name}${payload.username ? ` @${payload.username}` : ""}`, payload.phone)
    default:
      return payload.text ?? ""
  }
}
