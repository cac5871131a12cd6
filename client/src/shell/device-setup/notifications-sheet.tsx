import { useState } from "react"
import { IOS_STORE_URL } from "@/core/base/config.ts"
import { isIOS } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { subscribeWebPush, webPushReached, webPushState } from "@/core/notifications/push.ts"
import { Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import css from "./device-setup.module.css"

interface Props {
  open: boolean
  onClose: () => void
}

/** How messages and calls reach the person while no tab is open. */
export function NotificationsSheet({ open, onClose }: Props) {
  return (
    <Sheet open={open} onClose={onClose} title="Уведомления">
      <div ref={unasked} className={css.setup}>
        <Content onClose={onClose} />
      </div>
    </Sheet>
  )
}

/** Allowed but not reached, the person may try again. */
function currentState() {
  const state = webPushState()
  return state === "granted" && !webPushReached ? "default" : state
}

function Content({ onClose }: Pick<Props, "onClose">) {
  const [state, setState] = useState(currentState)
  const toast = useToast()
  const [enable, busy] = useAction(async () => {
    const subscribed = await subscribeWebPush({ ask: true })
    setState(currentState())
    if (subscribed) {
      toast("Уведомления включены", "success")
      onClose()
    } else if (webPushState() === "denied") toast("Уведомления запрещены в настройках браузера", "error")
  })

  switch (state) {
    case "install":
      return (
        <>
          <p>
            На iPhone сообщения и звонки приходят в приложении Vellomirk — даже когда оно закрыто. Установите его из App
            Store, это бесплатно.
          </p>
          {IOS_STORE_URL && (
            <a className="btn primary block" href={IOS_STORE_URL} target="_blank" rel="noopener noreferrer">
              Скачать в App Store
            </a>
          )}
          <button type="button" className="btn ghost block" onClick={onClose}>
            Позже
          </button>
        </>
      )
    case "default":
      return (
        <>
          <p>Новые сообщения и входящие звонки будут приходить, даже когда приложение закрыто.</p>
          <button type="button" className="btn primary block" disabled={busy} onClick={() => void enable()}>
            {busy && <Spinner size={18} />}
            Включить уведомления
          </button>
        </>
      )
    case "granted":
      return <p className={css.done}>Уведомления включены.</p>
    case "denied":
      return (
        <p>
          Уведомления запрещены.{" "}
          {isIOS
            ? "Настройки iPhone → Уведомления → Vellomirk → Допуск уведомлений."
            : "Разрешите их в настройках сайта (значок замка у адреса)."}
        </p>
      )
    default:
      return <p>Этот браузер не поддерживает уведомления.</p>
  }
}
