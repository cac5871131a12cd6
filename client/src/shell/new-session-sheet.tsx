import type { SocketEvents } from "@contract/events.ts"
import { DeviceQuestion } from "@/account/shared/device-question.tsx"
import { formatTime } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { useToast } from "@/core/ui/kit.ts"

const HELP =
  "Кто-то только что вошёл в ваш аккаунт с этого устройства. Если это не вы — завершите сеанс: устройство сразу потеряет доступ. Потом смените пароль."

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
    await api(`/api/sessions/${session?.session_id}`, { method: "DELETE" }).catch((error: ApiError) => {
      // Ended already, by another device or by itself. After any other failure the intruder is still there.
      if (error.status !== 404) throw error
    })
    toast("Сеанс завершён", "success")
    onEnded()
    close()
  })

  if (!session) return null
  return (
    <DeviceQuestion
      key={session.session_id}
      title="Новый вход в аккаунт"
      onClose={close}
      device={session.device}
      details={formatTime(session.at)}
      text={HELP}
    >
      <button type="button" className="btn primary block" disabled={busy} onClick={close}>
        Это я
      </button>
      <button type="button" className="btn danger block" disabled={busy} onClick={() => void end()}>
        Это не я — завершить сеанс
      </button>
    </DeviceQuestion>
  )
}
