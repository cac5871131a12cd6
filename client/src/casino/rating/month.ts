import type { RatingSettings } from "@contract/casino.ts"
import { useTick } from "@/core/hooks/use-tick.ts"

export const RATING_DEFAULTS: Required<RatingSettings> = { prizes: [500, 300, 200], min_turnover: 300, places: 10 }

/** The casino's months begin at midnight in Moscow. */
const MOSCOW_MS = 3 * 3600_000

/** When the running month ends, in milliseconds. */
export function monthEndMoscow(now = Date.now()): number {
  const there = new Date(now + MOSCOW_MS)
  return Date.UTC(there.getUTCFullYear(), there.getUTCMonth() + 1) - MOSCOW_MS
}

export function countdownText(ms: number): string {
  if (!(ms > 0)) return "подводим итоги"
  const minutes = Math.floor(ms / 60_000)
  const days = Math.floor(minutes / 1440)
  const hours = Math.floor((minutes % 1440) / 60)
  if (days > 0) return `${days} д ${hours} ч`
  return hours > 0 ? `${hours} ч ${minutes % 60} мин` : `${minutes} мин`
}

/** Drawn anew with every period. */
export function useNow(period = 1000): number {
  useTick(true, period)
  return Date.now()
}

export const useMonthLeft = () => {
  const now = useNow()
  return countdownText(monthEndMoscow(now) - now)
}

/** A board says all three itself, or the defaults hold. */
export function ratingSettings(lobby: RatingSettings | null, board: RatingSettings | null = null) {
  const { prizes, min_turnover, places } = { ...RATING_DEFAULTS, ...(board ?? lobby) }
  return {
    prizes: prizes ?? RATING_DEFAULTS.prizes,
    min_turnover: min_turnover ?? RATING_DEFAULTS.min_turnover,
    places: places || RATING_DEFAULTS.places,
  }
}

export const fundOf = (prizes: number[]) => prizes.reduce((sum, prize) => sum + prize, 0)
