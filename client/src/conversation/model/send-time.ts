/*
 * Words a moment for a person in Russian, and writes one in the form that date inputs read, by the
 * device's own calendar days.
 */
import { formatTime } from "@/core/base/dates.ts"
import { twoDigits } from "@/core/base/format.ts"

/**
 * Date carries the overflow: 31 December plus one day gives 1 January of the next year. Adding 24
 * hours instead could land on a wrong day where the clocks change.
 */
const dayAfter = (date: Date, days: number) =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).toDateString()

/** "сегодня в 20:00", "завтра в 09:00", "31 декабря 2027 г. в 10:30". */
export function sendTimeLabel(date: Date): string {
  const now = new Date()
  const time = formatTime(date.toISOString())
  if (date.toDateString() === now.toDateString()) return `сегодня в ${time}`
  if (date.toDateString() === dayAfter(now, 1)) return `завтра в ${time}`
  // An undefined option leaves the year out, so it is named just for a date outside the current
  // year.
  const year = date.getFullYear() === now.getFullYear() ? undefined : "numeric"
  return `${date.toLocaleDateString("ru-RU", { day: "numeric", month: "long", year })} в ${time}`
}

// What the browser's date fields take and give: the time of this device.

export const toDateInputValue = (date: Date): string =>
  `${String(date.getFullYear()).padStart(4, "0")}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`

export const toLocalInputValue = (date: Date): string =>
  `${toDateInputValue(date)}T${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
