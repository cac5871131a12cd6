import { useEffect, useState } from "react"
import { formatDuration } from "@/core/base/format.ts"

/** "9:41" until then, in milliseconds since 1970; null without a time. */
export function useCountdown(until: number | null): string | null {
  const [, tick] = useState(0)
  const isRunning = until !== null
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => tick((count) => count + 1), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return isRunning ? formatDuration(Math.max(0, Math.floor((until - Date.now()) / 1000))) : null
}
