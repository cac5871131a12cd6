import { useEffect, useState } from "react"
import { useApp } from "@/core/use-app.ts"
import css from "./offline-bar.module.css"

/** Most reconnects are over before anybody would notice. */
const PATIENCE_MS = 4000

export function OfflineBar() {
  const connected = useApp((app) => app.connected)
  const [late, setLate] = useState(false)
  useEffect(() => {
    if (connected) return
    const timer = setTimeout(setLate, PATIENCE_MS, true)
    return () => {
      clearTimeout(timer)
      setLate(false)
    }
  }, [connected])

  if (connected || !late) return null
  return (
    <div className={css.bar} role="status">
      Соединение… ожидаем сеть
    </div>
  )
}
