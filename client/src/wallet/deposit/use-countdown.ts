import { formatDuration } from "@/core/base/format.ts"
import { useTick } from "@/core/hooks/use-tick.ts"

/** "9:41" until then, in milliseconds since 1970; null without a time. */
export function useCountdown(until: number | null): string | null {
  useTick(until !== null)
  return until === null ? null : formatDuration(Math.max(0, Math.floor((until - Date.now()) / 1000)))
}
