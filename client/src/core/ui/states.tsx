import type { ReactNode } from "react"
import { cls } from "./cls.ts"
import { Icon, type IconName } from "./icon.tsx"
import css from "./states.module.css"

export function Spinner({ size = 22 }: { size?: number }) {
  return (
    <span
      className={`spinner ${css.spinner}`}
      style={{ width: size, height: size }}
      role="progressbar"
      aria-label="Загрузка"
    />
  )
}

export interface EmptyProps {
  icon?: IconName
  title?: ReactNode
  text?: ReactNode
  children?: ReactNode
}

export function Empty({ icon = "chat", title, text, children }: EmptyProps) {
  return (
    <div className={css.empty}>
      <div className={cls("sign", css.picture)}>
        <Icon name={icon} size={40} stroke={1.4} />
      </div>
      {title && <div className={css.title}>{title}</div>}
      {text && <div className={css.text}>{text}</div>}
      {children}
    </div>
  )
}

export interface LoadErrorProps {
  /** What failed, in words; an error object tells them itself. */
  error?: string | { message: string } | null
  onRetry?: () => void
}

export function LoadError({ error, onRetry }: LoadErrorProps) {
  const text = typeof error === "string" ? error : error?.message
  return (
    <Empty icon="refresh" title="Не удалось загрузить" text={text || "Проверьте соединение и попробуйте ещё раз"}>
      {onRetry && (
        <button type="button" className="btn primary" onClick={() => onRetry()}>
          Повторить
        </button>
      )}
    </Empty>
  )
}

/** Stands where a screen of this version would, when the server has only the next one's. */
export function NewVersion() {
  return (
    <Empty icon="download" title="Вышла новая версия" text="Этот экран откроется после обновления">
      <button type="button" className="btn primary" onClick={() => location.reload()}>
        Обновить
      </button>
    </Empty>
  )
}

/** Stands where something is being loaded, and says so when that failed or takes long. */
export function Waiting(props: LoadErrorProps) {
  if (props.error) return <LoadError {...props} />
  return (
    <div className={css.waiting}>
      <Spinner size={26} />
      <span>Медленная связь — ещё немного…</span>
    </div>
  )
}
