import { Component, type ComponentType, createContext, type ReactNode, useContext, useEffect, useState } from "react"
import css from "./lazy-screen.module.css"
import { LoadError, Spinner } from "./states.tsx"

export type LazyScreen<P> = ComponentType<P> & { preload(): Promise<void> }

/**
 * Whoever draws a lazy screen may say what stands there while it loads; its failures then go to the boundary around.
 * Screens within that screen are on their own again.
 */
export const LazyFrame = createContext<{ waiting: ReactNode } | null>(null)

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

  // biome-ignore lint/correctness/noComponentHookFactories: called once a screen, at module level
  function Lazy(props: P) {
    const [, redraw] = useState(0)
    const [error, setError] = useState<Error>()
    const frame = useContext(LazyFrame)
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

    if (error && frame) throw error
    if (error) return <Failed onRetry={() => setError(undefined)} />
    if (!ready) return frame ? frame.waiting : <Waiting />
    const Ready = ready
    if (frame) {
      return (
        <LazyFrame value={null}>
          <Ready {...props} />
        </LazyFrame>
      )
    }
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
