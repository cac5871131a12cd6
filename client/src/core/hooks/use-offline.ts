import { useEffect, useState } from "react"
import { useApp } from "../session/use-app.ts"

const OFFLINE_MS = 4000

/** A screen that opens long after the connection went has nothing to wait for. */
let isLost = false

/** A short interruption is no news. */
export function useOffline(): boolean {
  const connected = useApp((app) => app.connected)
  const [offline, setOffline] = useState(isLost)
  useEffect(() => {
    const show = (lost: boolean) => {
      isLost = lost
      setOffline(lost)
    }
    if (connected) return show(false)
    const timer = setTimeout(show, isLost ? 0 : OFFLINE_MS, true)
    return () => clearTimeout(timer)
  }, [connected])
  return offline && !connected
}
