import type { Chat } from "@contract/chat.ts"
import type { ReadMark } from "@contract/message.ts"
import { formatDay, formatTime, parseServerTime } from "@/core/base/dates.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import type { ServerChatMessage } from "../shared/message.ts"

/** "в 12:30", "вчера в 12:30", "5 мая в 12:30". */
export function formatReadTime(at: string | null | undefined): string {
  const date = parseServerTime(at)
  if (!date) return ""
  const time = `в ${formatTime(at)}`
  const day = formatDay(at)
  if (day === "Сегодня") return time
  if (day === "Вчера") return `вчера ${time}`
  return `${date.toLocaleDateString("ru-RU", { day: "numeric", month: "short" })} ${time}`
}

/** Newest first. */
export const readersOf = ({ reads, sender_id }: ServerChatMessage): ReadMark[] =>
  reads.filter(({ user_id }) => user_id !== sender_id).sort((a, b) => b.read_at.localeCompare(a.read_at))

/** What became of an own message. */
export function readStatus(
  message: ServerChatMessage,
  { type, delivered_id = 0 }: Pick<Chat, "type" | "delivered_id">,
): { icon: IconName; label: string; hasList: boolean } {
  const readers = readersOf(message)
  const first = readers.at(-1)
  if (first) {
    const label = type === "group" ? `Прочитали: ${readers.length}` : `Прочитано ${formatReadTime(first.read_at)}`
    return { icon: "checks", label: label.trim(), hasList: type === "group" }
  }
  if (message.id > delivered_id) return { icon: "check", label: "Отправлено", hasList: false }
  const label = type === "group" ? "Доставлено · ещё не прочитали" : "Доставлено"
  return { icon: "checks", label, hasList: false }
}
