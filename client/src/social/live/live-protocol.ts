/*
 * Holds what the host's and viewer's screens share: the reactions, the words for an ended private,
 * and the conversion and formatting of times. Server times pass through onThisClock first, and
 * then privateStart and the clocks can compare them with Date.now().
 */
import type { LiveInfo, LivePrivate } from "@contract/broadcasts.ts"
import { twoDigits } from "@/core/base/format.ts"

export const LIVE_REACTIONS = ["❤️", "🔥", "👏", "😂", "😮", "👍"]

const OVER = "Приват завершён"

/** What the viewer reads, by the reason for which the private has ended. */
const PRIVATE_END_VIEWER: Record<string, string> = {
  declined: "Ведущий отказался от привата — деньги вернулись",
  no_answer: "Ведущий не ответил — деньги вернулись",
  no_balance: "Приват завершён: на следующую минуту не хватило USDT VLM",
  daily_limit: "Приват завершён: дневной лимит платежей",
  host_hung_up: "Ведущий завершил приват",
  live_ended: "Эфир закончился — приват завершён",
  host_lost: "Ведущий пропал из сети — приват завершён",
}

const PRIVATE_END_HOST: Record<string, string> = {
  declined: "Вы отклонили приват",
  no_answer: "Запрос на приват истёк",
  no_balance: "У зрителя закончились деньги — приват завершён",
  daily_limit: "У зрителя дневной лимит — приват завершён",
  live_ended: "Эфир закончился — приват завершён",
  host_lost: "Связь прервалась — приват завершён",
  viewer_left: "Зритель ушёл — приват завершён",
  viewer_hung_up: "Зритель завершил приват",
}

/**
 * A reason missing from that side's table, such as viewer_hung_up for the viewer, gives the
 * general text.
 */
export const privateEnd = (side: "host" | "viewer", reason = "") =>
  (side === "host" ? PRIVATE_END_HOST : PRIVATE_END_VIEWER)[reason] ?? OVER

/** What has just come, with its times as this device's clock would tell them, however wrong that is. */
export function onThisClock<T extends Partial<LiveInfo & LivePrivate>>(told: T): T {
  // On a clock one hour ahead this is 3,600,000, and each time below moves by as much. Without
  // now, nothing is shifted.
  const ahead = Date.now() - (told.now ?? Date.now())
  // Absent times are skipped, or undefined plus a number would write NaN.
  const times = (["started_at", "answer_until", "minute_at"] as const).flatMap((name) => {
    const time = told[name]
    return time === undefined ? [] : [[name, time + ahead]]
  })
  return { ...told, ...Object.fromEntries(times) }
}

/** When the private began, in milliseconds. */
export const privateStart = ({ status, minute_at, seconds }: LivePrivate) =>
  status === "active" && minute_at ? minute_at - seconds * 1000 : 0

/** "01:05", "1:02:05" */
export function fmtLiveClock(seconds: number): string {
  // 3725 seconds give 62 % 60 = 2 minutes and 5 seconds, "02:05", and the hour goes before it:
  // "1:02:05".
  const clock = `${twoDigits(Math.floor(seconds / 60) % 60)}:${twoDigits(seconds % 60)}`
  return seconds < 3600 ? clock : `${Math.floor(seconds / 3600)}:${clock}`
}
