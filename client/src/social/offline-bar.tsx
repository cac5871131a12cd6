import { useOffline } from "@/core/hooks/use-offline.ts"
import css from "./offline-bar.module.css"

export function OfflineBar() {
  if (!useOffline()) return null
  return (
    <div className={css.bar} role="status">
      Соединение… ожидаем сеть
    </div>
  )
}
