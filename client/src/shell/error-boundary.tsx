import { Component, type ErrorInfo, type ReactNode } from "react"
import { Sheet } from "@/core/ui/kit.ts"
import css from "./error-boundary.module.css"

interface Props {
  /** Shown to the user: which part of the app it is. */
  name?: string
  /** A change clears the failure. */
  resetKey?: unknown
  /** For what floats above the screens: the failure shows in a sheet of its own. */
  onClose?: () => void
  /** For what is drawn unasked: a failure shows nothing, and the part is tried again after a while. */
  silent?: boolean
  children?: ReactNode
}

const SILENT_RETRY_MS = 30_000

/** Keeps a failing screen from taking the rest of the app with it. */
export class ErrorBoundary extends Component<Props, { error: unknown; failed: boolean }> {
  state = { error: undefined as unknown, failed: false }
  timer: ReturnType<typeof setTimeout> | undefined

  static getDerivedStateFromError(error: unknown) {
    return { error, failed: true }
  }

  componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error("[ui crash]", this.props.name ?? "", error, info.componentStack)
    if (this.props.silent) this.timer = setTimeout(this.retry, SILENT_RETRY_MS)
  }

  componentDidUpdate(before: Props) {
    if (this.state.failed && before.resetKey !== this.props.resetKey) this.retry()
  }

  componentWillUnmount() {
    clearTimeout(this.timer)
  }

  retry = () => this.setState({ error: undefined, failed: false })

  render() {
    const { name, silent, onClose, children } = this.props
    if (!this.state.failed) return children
    if (silent) return null
    const card = <ErrorCard name={name} error={this.state.error} onRetry={this.retry} />
    if (!onClose) return <div className={css.place}>{card}</div>
    return (
      <Sheet open onClose={onClose}>
        {card}
      </Sheet>
    )
  }
}

function ErrorCard({ name, error, onRetry }: { name?: string; error: unknown; onRetry: () => void }) {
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
