import { Component, type ErrorInfo, type ReactNode } from "react"
import { Outdated } from "../base/load-part.ts"
import css from "./error-boundary.module.css"
import { NewVersion } from "./states.tsx"

interface Props {
  /** Shown to the user: which part of the app it is. */
  name?: string
  /** A change tries it again. */
  resetKey?: unknown
  /** For one row of many, and what is drawn unasked: a failure shows nothing, and is tried again after a while. */
  silent?: boolean
  /** What stands in its place, if not the card. */
  failure?: (retry: () => void, error: unknown) => ReactNode
  children?: ReactNode
}

const SILENT_RETRY_MS = 30_000

/** What can't be drawn takes only itself away. */
export class ErrorBoundary extends Component<Props, { error: unknown; failed: boolean }> {
  override state = { error: undefined as unknown, failed: false }
  timer: ReturnType<typeof setTimeout> | undefined

  static getDerivedStateFromError(error: unknown) {
    return { error, failed: true }
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error("[ui crash]", this.props.name ?? "", error, info.componentStack)
    if (this.props.silent) this.timer = setTimeout(this.retry, SILENT_RETRY_MS)
  }

  override componentDidUpdate(before: Props) {
    if (this.state.failed && before.resetKey !== this.props.resetKey) this.retry()
  }

  override componentWillUnmount() {
    clearTimeout(this.timer)
  }

  retry = () => {
    clearTimeout(this.timer)
    this.setState({ error: undefined, failed: false })
  }

  override render() {
    const { name, silent, failure, children } = this.props
    const { failed, error } = this.state
    if (!failed) return children
    if (silent) return null
    if (failure) return failure(this.retry, error)
    return (
      <div className={css.place}>
        <ErrorCard name={name} error={error} onRetry={this.retry} />
      </div>
    )
  }
}

export function ErrorCard({ name, error, onRetry }: { name?: string; error: unknown; onRetry: () => void }) {
  if (error instanceof Outdated) return <NewVersion />
  const text = String((error as Error | undefined)?.message || error).slice(0, 200)
  return (
    <div className={`card ${css.card}`} role="alert">
      <b>Экран не открылся</b>
      <p>Ошибка в приложении{name ? ` (${name})` : ""}. Мы уже видим её в логах.</p>
      <code>{text}</code>
      <div className={css.buttons}>
        <button type="button" className="btn ghost" onClick={onRetry}>
          Попробовать ещё раз
        </button>
        <button type="button" className="btn primary" onClick={() => location.reload()}>
          Перезагрузить
        </button>
      </div>
    </div>
  )
}
