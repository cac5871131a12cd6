import { Component, type ReactNode } from "react"

interface Props {
  children: ReactNode
  /** What stands in its place; nothing by default. */
  failure?: (retry: () => void) => ReactNode
  /** A change tries it again. */
  subject?: unknown
}

/** What can't be drawn takes only itself away. */
export class Guard extends Component<Props, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError() {
    return { failed: true }
  }
  retry = () => this.setState({ failed: false })
  override componentDidCatch(error: unknown) {
    console.error("[ui]", error)
  }
  override componentDidUpdate({ subject }: Props) {
    if (this.state.failed && subject !== this.props.subject) this.retry()
  }
  override render() {
    return this.state.failed ? this.props.failure?.(this.retry) : this.props.children
  }
}
