import { formatDuration } from "@/core/base/format.ts"
import { useTick } from "@/core/hooks/use-tick.ts"

/** The time left until a moment in milliseconds since 1970, such as "9:41"; null without one. */
export function useCountdown(until: number | null): string | null {
  useTick(until !== null)
  return until === null ? null : formatDuration(Math.max(0, Math.floor((until - Date.now()) / 1000)))
}
