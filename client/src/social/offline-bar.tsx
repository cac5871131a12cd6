/*
 * Shows the text that useOffline gives, and draws nothing when there is none.
 */
import { useOffline } from "@/core/hooks/use-offline.ts"
import css from "./offline-bar.module.css"

export function OfflineBar() {
  const offline = useOffline()
  if (!offline) return null
  return (
    <div className={css.bar} role="status">
      {offline}
    </div>
  )
}
