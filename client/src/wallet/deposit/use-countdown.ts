import type { ServerTime } from "@contract/common.ts"
import { useEffect, useState } from "react"
import { parseServerTime } from "@/core/base/dates.ts"
import { formatDuration } from "@/core/base/format.ts"

/** "9:41" until then; null without a time. */
export function useCountdown(time: ServerTime | null | undefined): string | null {
  const [, tick] = useState(0)
  useEffect(() => {
    if (!time) return
    const timer = setInterval(() => tick((count) => count + 1), 1000)
    return () => clearInterval(timer)
  }, [time])
  if (!time) return null
  const left = (parseServerTime(time)?.getTime() ?? 0) - Date.now()
  return formatDuration(Math.max(0, Math.floor(left / 1000)))
}
