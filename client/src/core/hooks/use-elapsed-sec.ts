import { useEffect, useState } from "react"

/** Seconds since then, drawn anew with each; 0 without a beginning. `since`: milliseconds since 1970. */
export function useElapsedSec(since: number | undefined): number {
  const [, tick] = useState(0)
  useEffect(() => {
    if (!since) return
    const timer = setInterval(() => tick((n) => n + 1), 1000)
    return () => clearInterval(timer)
  }, [since])
  return since ? Math.max(0, Math.floor((Date.now() - since) / 1000)) : 0
}
