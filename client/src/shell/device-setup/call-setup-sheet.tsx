import { useEffect, useRef, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { type CallSetupStatus, callSetupStatus, openCallSetup } from "@/core/native/native.ts"
import { Icon, Row, Sheet } from "@/core/ui/kit.ts"
import { allPermissionsOk, PERMISSION_CHECKS } from "./call-permissions.ts"
import css from "./device-setup.module.css"

interface Props {
  open: boolean
  onClose: () => void
}

/** What the Android app needs to show a call on the whole screen. */
export function CallSetupSheet({ open, onClose }: Props) {
  return (
    <Sheet open={open} onClose={onClose} tall title="Звонки на весь экран">
      <Permissions onClose={onClose} />
    </Sheet>
  )
}

const BACK_MS = 400

function Permissions({ onClose }: Pick<Props, "onClose">) {
  const [status, setStatus] = useState<CallSetupStatus | null>(null)
  /** The settings pages that were opened since "Включить" was pressed; null: nothing goes on. */
  const walk = useRef<Set<string> | null>(null)
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined)

  const step = async () => {
    const now = await callSetupStatus()
    setStatus(now)
    const opened = walk.current
    if (!opened) return
    const next = now && PERMISSION_CHECKS.find(({ key, isOk }) => !isOk(now) && !opened.has(key))
    if (!next) {
      walk.current = null
      return
    }
    opened.add(next.key)
    await openCallSetup(next.key)
  }
  const look = useRef(step).current

  useEffect(() => {
    // The phone tells of one return twice.
    const back = () => {
      pause.current ??= setTimeout(() => {
        pause.current = undefined
        void look()
      }, BACK_MS)
    }
    const seen = () => document.visibilityState === "visible" && back()
    const stop = listen("app:state", ({ isActive }) => isActive && back())
    document.addEventListener("visibilitychange", seen)
    void look()
    return () => {
      stop()
      document.removeEventListener("visibilitychange", seen)
      clearTimeout(pause.current)
      pause.current = undefined
      walk.current = null
    }
  }, [look])

  const begin = () => {
    // A look that is still to come would open the second page over the first one.
    clearTimeout(pause.current)
    pause.current = undefined
    walk.current = new Set()
    void look()
  }
  const done = status !== null && allPermissionsOk(status)
  return (
    <div className={css.setup}>
      <p>
        Входящий звонок откроется на весь экран, даже если телефон заблокирован. Нажмите «Включить» — система спросит
        разрешения одно за другим. Разрешите в каждом окне и вернитесь сюда.
      </p>
      <div className="list">
        {PERMISSION_CHECKS.map(({ key, isOk, icon, title, sub }) => {
          const ok = status !== null && isOk(status)
          return (
            <Row
              key={key}
              icon={icon}
              title={title}
              sub={sub}
              right={
                ok ? (
                  <span className="chip green">
                    <Icon name="check" size={14} />
                    Готово
                  </span>
                ) : (
                  <span className="chip amber">Включить</span>
                )
              }
              onClick={ok ? undefined : () => void openCallSetup(key)}
            />
          )
        })}
      </div>
      {done ? (
        <p className={css.done}>Всё включено — звонки будут открываться на весь экран.</p>
      ) : (
        <button type="button" className="btn primary block" onClick={begin}>
          Включить
        </button>
      )}
      <button type="button" className="btn ghost block" onClick={onClose}>
        {done ? "Готово" : "Позже"}
      </button>
    </div>
  )
}
