import type { ServerTime } from "@contract/common.ts"
import type { User } from "@contract/user.ts"
import { twoDigits } from "./format.ts"

type Time = ServerTime | null | undefined

/** The usual form, with a blank between date and time, is UTC; with a "T" it is read as ISO text is. */
export function parseServerTime(text: Time): Date | null {
  if (!text) return null
  // Without either there is no time of day, and engines guess at what they can't read.
  if (!/[T ]/.test(text)) return null
  const date = new Date(text.includes("T") ? text : `${text.replace(" ", "T")}Z`)
  return Number.isNaN(date.getTime()) ? null : date
}

/** Milliseconds since 1970; 0 for no time. */
export const serverMs = (text: Time): number => parseServerTime(text)?.getTime() ?? 0

// Long lists ask for these: the platform's formatter is too slow for every row.
const clock = (date: Date) => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
const WEEKDAYS = ["вс", "пн", "вт", "ср", "чт", "пт", "сб"]

/** When this device's day began, in milliseconds: another moment tomorrow, and in another time zone. */
export const startOfToday = () => new Date().setHours(0, 0, 0, 0)

/** 0 for today, 1 for yesterday, by the calendar of this device; -1 for any other day. */
function daysAgo(date: Date): 0 | 1 | -1 {
  const now = new Date()
  if (date.toDateString() === now.toDateString()) return 0
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  return date.toDateString() === yesterday.toDateString() ? 1 : -1
}

export function formatTime(text: Time): string {
  const date = parseServerTime(text)
  return date ? clock(date) : ""
}

export function formatDay(text: Time): string {
  const date = parseServerTime(text)
  if (!date) return ""
  const ago = daysAgo(date)
  if (ago >= 0) return ago === 0 ? "Сегодня" : "Вчера"
  const year = date.getFullYear() === new Date().getFullYear() ? undefined : "numeric"
  return date.toLocaleDateString("ru-RU", { day: "numeric", month: "long", year })
}

/** "5 марта" */
export const fmtDayMonth = (text: Time): string =>
  parseServerTime(text)?.toLocaleDateString("ru-RU", { day: "numeric", month: "long" }) ?? ""

/** "05.03.2026" */
export const formatDate = (text: Time): string => parseServerTime(text)?.toLocaleDateString("ru-RU") ?? ""

/** "19.12, 16:05" */
export const formatShortMoment = (text: Time): string =>
  parseServerTime(text)?.toLocaleString("ru-RU", {
    day: "2-digit",
    month: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  }) ?? ""

/** "3 мар., 18:05" */
export const formatMoment = (text: Time): string =>
  parseServerTime(text)?.toLocaleString("ru-RU", {
    day: "numeric",
    month: "short",
    hour: "2-digit",
    minute: "2-digit",
  }) ?? ""

/** "18:05" today, "3 мар., 18:05" on any other day. */
export function formatWhen(text: Time): string {
  const date = parseServerTime(text)
  return date && daysAgo(date) === 0 ? clock(date) : formatMoment(text)
}

/** The time beside a chat in the chat list. */
export function formatListTime(text: Time): string {
  const date = parseServerTime(text)
  if (!date) return ""
  if (daysAgo(date) === 0) return clock(date)
  if (Date.now() - date.getTime() < 7 * 24 * 3_600_000) return WEEKDAYS[date.getDay()]!
  return `${twoDigits(date.getDate())}.${twoDigits(date.getMonth() + 1)}`
}

export function formatLastSeen(text: Time): string {
  const date = parseServerTime(text)
  if (!date) return "не в сети"
  if (daysAgo(date) === 0) return `был(а) в ${clock(date)}`
  return `был(а) ${formatDay(text).toLowerCase()} в ${clock(date)}`
}

export function presenceText(user: Pick<User, "online" | "seen_hidden" | "last_seen_at">): string {
  if (user.online) return "в сети"
  return user.seen_hidden ? "был(а) недавно" : formatLastSeen(user.last_seen_at)
}
