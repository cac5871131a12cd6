import { useEffect, useState } from "react"
import { listen } from "../base/window-events.ts"
import { useApp } from "../session/use-app.ts"

const OFFLINE_MS = 4000

/** A screen that opens long after the connection went has nothing to wait for. */
let isLost = false
let isSlow = false
listen("vm:net-slow", (slow) => {
  isSlow = slow
})

/** What to tell of the connection. A short interruption is no news. */
export function useOffline(): string | null {
  const connected = useApp((app) => app.connected)
  const [offline, setOffline] = useState(isLost)
  const [slow, setSlow] = useState(isSlow)
  useEffect(() => listen("vm:net-slow", setSlow), [])
  useEffect(() => {
    const show = (lost: boolean) => {
      isLost = lost
      setOffline(lost)
    }
    if (connected) return show(false)
    const timer = setTimeout(show, isLost ? 0 : OFFLINE_MS, true)
    return () => clearTimeout(timer)
  }, [connected])
  if (offline && !connected) return "Соединение… ожидаем сеть"
  return slow ? "Медленная связь — ещё немного…" : null
}
