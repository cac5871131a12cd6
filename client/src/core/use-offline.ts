/*
 * Reports a lost connection only after four seconds without one. Reconnecting cancels the timer or
 * resets the flag, and the check of `connected` hides the flag already in that render.
 */
import { useEffect, useState } from "react"
import { useApp } from "./use-app.ts"

const OFFLINE_MS = 4000

/** A short interruption is no news. */
export function useOffline(): boolean {
  const connected = useApp((app) => app.connected)
  const [offline, setOffline] = useState(false)
  useEffect(() => {
    if (connected) return
    const timer = setTimeout(() => setOffline(true), OFFLINE_MS)
    return () => {
      clearTimeout(timer)
      setOffline(false)
    }
  }, [connected])
  return offline && !connected
}
