import { Component, type ComponentType, type ReactNode, useEffect, useState } from "react"
import css from "./lazy-screen.module.css"
import { LoadError, Spinner } from "./states.tsx"

export type LazyScreen<P> = ComponentType<P> & { preload(): Promise<void> }

/** `lazyScreen(() => import("…").then((m) => m.X))`: X, loaded when it is first drawn. */
export function lazyScreen<P extends object>(load: () => Promise<ComponentType<P>>): LazyScreen<P> {
  let ready: ComponentType<P> | undefined
  let running: Promise<void> | undefined

  const preload = () => {
    running ??= load().then(
      (component) => {
        ready = component
      },
      (error) => {
        running = undefined
        throw error
      },
    )
    return running
  }

  function Lazy(props: P) {
    const [, redraw] = useState(0)
    const [error, setError] = useState<Error>()
    useEffect(() => {
      if (ready || error) return
      let wanted = true
      preload().then(
        () => wanted && redraw((count) => count + 1),
        (reason) => wanted && setError(reason as Error),
      )
      return () => {
        wanted = false
      }
    }, [error])

    if (error) return <Failed onRetry={() => setError(undefined)} />
    if (!ready) return <Waiting />
    const Ready = ready
    return (
      <Guard>
        <Ready {...props} />
      </Guard>
    )
  }
  return Object.assign(Lazy, { preload })
}

function Waiting() {
  return (
    <div className={css.waiting}>
      <Spinner size={26} />
    </div>
  )
}

function Failed({ onRetry }: { onRetry: () => void }) {
  return (
    <div className={css.failed}>
      <LoadError onRetry={onRetry} />
    </div>
  )
}

class Guard extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError() {
    return { failed: true }
  }
  override componentDidCatch(error: unknown) {
    console.error("[screen]", error)
  }
  override render() {
    if (this.state.failed) return <Failed onRetry={() => this.setState({ failed: false })} />
    return this.props.children
  }
}
