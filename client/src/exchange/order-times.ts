import type { ServerTime } from "@contract/common.ts"
import { useRef } from "react"
import { formatShortMoment } from "@/core/base/dates.ts"
import { twoDigits } from "@/core/base/format.ts"
import { useTick } from "@/core/hooks/use-tick.ts"
import { orderTimeMs } from "./shared/p2p-marks.ts"

type Time = ServerTime | null | undefined

export const formatDealTime = (time: Time): string => formatShortMoment(time) || "—"

/** What is left until then: "1:02:05", "1:05", "0:00". `now`: milliseconds of the service's clock. */
export function formatCountdown(deadline: Time, now: number): string {
  if (!deadline) return ""
  const left = Math.max(0, Math.floor((orderTimeMs(deadline) - now) / 1000))
  const [hours, minutes, seconds] = [Math.floor(left / 3600), Math.floor(left / 60) % 60, left % 60]
  return hours ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}` : `${minutes}:${twoDigits(seconds)}`
}

/**
 * Milliseconds of the service's clock, drawn anew every second while `active`. `serverNow`: its time in the last answer.
 * The device's own clock may be an hour off, and a deadline then long over.
 */
export function useNowTicker(active: boolean, serverNow: Time): number {
  useTick(active)
  const answer = useRef({ serverNow, at: performance.now() })
  if (answer.current.serverNow !== serverNow) answer.current = { serverNow, at: performance.now() }
  return orderTimeMs(serverNow) + (active ? performance.now() - answer.current.at : 0)
}
