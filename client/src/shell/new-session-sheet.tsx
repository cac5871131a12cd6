import type { SocketEvents } from "@contract/events.ts"
import { api } from "@/core/api.ts"
import { formatTime } from "@/core/dates.ts"
import { Icon, Sheet, useToast } from "@/core/ui/kit.ts"
import { useAction } from "@/core/use-action.ts"
import styles from "./new-session-sheet.module.css"

interface Props {
  session: SocketEvents["session:new"] | null
  /** Told which session it was about: a later one may have taken its place meanwhile. */
  onClose: (session: Props["session"]) => void
  /** The foreign device has lost its access: time for a new password. */
  onEnded: () => void
}

export function NewSessionSheet({ session, onClose, onEnded }: Props) {
  const toast = useToast()
  const close = () => onClose(session)
  const [end, busy] = useAction(async () => {
    try {
      await api(`/api/sessions/${session?.session_id}`, { method: "DELETE" })
      toast("Сеанс завершён", "success")
      onEnded()
    } finally {
      close()
    }
  })

  return (
    <Sheet open={session !== null} onClose={close} title="Новый вход в аккаунт">
      <div className={`card ${styles.device}`}>
        <Icon name="warn" size={26} />
        <div>
          <b>{session?.device || "Неизвестное устройство"}</b>
          <span>{formatTime(session?.at)}</span>
        </div>
      </div>
      <p className={styles.text}>
        Кто-то только что вошёл в ваш аккаунт с этого устройства. Если это не вы — завершите сеанс: устройство сразу
        потеряет доступ. Потом смените пароль.
      </p>
      <div className={styles.buttons}>
        <button type="button" className="btn primary block" disabled={busy} onClick={close}>
          Это я
        </button>
        <button type="button" className="btn danger block" disabled={busy} onClick={() => void end()}>
          Это не я — завершить сеанс
        </button>
      </div>
    </Sheet>
  )
}
