import { type ComponentType, createContext, type ReactNode, useCallback, useContext, useEffect, useState } from "react"
import { Outdated } from "../base/load-part.ts"
import { ErrorBoundary } from "./error-boundary.tsx"
import { Layer } from "./layer.tsx"
import css from "./lazy-screen.module.css"
import { Screen } from "./screen.tsx"
import { Sheet } from "./sheet.tsx"
import { LoadError, NewVersion, Waiting } from "./states.tsx"
import { useRetry } from "./use-retry.ts"

export type LazyScreen<P> = ComponentType<P> & { preload(): Promise<void> }

/**
 * Whoever draws a lazy screen may say what stands there while it loads; its failures then go to the boundary around.
 * Screens within that screen are on their own again.
 */
export const LazyFrame = createContext<{ waiting: ReactNode } | null>(null)

export interface LazyOptions {
  /** The screen floats above the page: so do its placeholder and its error. */
  overlay?: boolean
}

/** `lazyScreen(() => import("…").then((m) => m.X))`: X, loaded when it is first drawn. */
export function lazyScreen<P extends object>(
  load: () => Promise<ComponentType<P>>,
  { overlay = false }: LazyOptions = {},
): LazyScreen<P> {
  let ready: ComponentType<P> | undefined
  let running: Promise<void> | undefined

  const preload = () => {
    running ??= load().then(
      (component) => {
        ready = component
      },
      (cause) => {
        running = undefined
        throw cause instanceof Outdated ? cause : new Error("Экран не загрузился. Проверьте интернет", { cause })
      },
    )
    return running
  }

  // biome-ignore lint/correctness/noComponentHookFactories: called once a screen, at module level
  function Lazy(props: P) {
    const [, setReady] = useState(ready !== undefined)
    const [error, setError] = useState<Error>()
    const again = useCallback(() => setError(undefined), [])
    const frame = useContext(LazyFrame)
    useEffect(() => {
      if (error) return
      let wanted = true
      preload().then(
        // Also when it got ready since it was drawn as missing: nobody else would draw it again.
        () => wanted && setReady(true),
        (reason) => wanted && setError(reason as Error),
      )
      return () => {
        wanted = false
      }
    }, [error])
    useRetry(error, again)

    if (frame) {
      if (error) throw error
      const Ready = ready
      return Ready ? (
        <LazyFrame value={null}>
          <Ready {...props} />
        </LazyFrame>
      ) : (
        frame.waiting
      )
    }

    const { onBack, onClose, onCancel } = props as Partial<Record<"onBack" | "onClose" | "onCancel", () => void>>
    const leave = onBack ?? onClose ?? onCancel
    const failure = (retry: () => void, reason: unknown) => (
      <Failure overlay={overlay} error={reason} onLeave={leave} onRetry={retry} />
    )
    if (error) return failure(again, error)
    if (!ready) return overlay ? <Layer>{WAITING_ABOVE}</Layer> : WAITING
    const Ready = ready
    return (
      <ErrorBoundary failure={failure}>
        <Ready {...props} />
      </ErrorBoundary>
    )
  }
  return Object.assign(Lazy, { preload })
}

/** Fetches screens that will be needed soon. */
export function preload(...screens: { preload(): Promise<void> }[]): void {
  for (const screen of screens) screen.preload().catch(() => {})
}

const WAITING = (
  <div className={css.waiting}>
    <Waiting />
  </div>
)
const WAITING_ABOVE = (
  <div className={css.above}>
    <Waiting />
  </div>
)

interface FailureProps extends LazyOptions {
  error: unknown
  onLeave?: () => void
  onRetry: () => void
}

function Failure({ overlay, error, onLeave, onRetry }: FailureProps) {
  const [closed, setClosed] = useState(false)
  const content = error instanceof Outdated ? <NewVersion /> : <LoadError onRetry={onRetry} />
  if (!overlay) {
    return (
      <Screen onBack={onLeave && (() => onLeave())} className={onLeave ? undefined : "static"}>
        {content}
      </Screen>
    )
  }
  const close = () => {
    setClosed(true)
    onLeave?.()
  }
  return (
    <Sheet open={!closed} onClose={close}>
      {content}
    </Sheet>
  )
}
