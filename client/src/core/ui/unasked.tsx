import type { ReactNode } from "react"
import { ErrorBoundary } from "./error-boundary.tsx"
import { LazyFrame } from "./lazy-screen.tsx"

export const UNSEEN = { waiting: null }

/** Around what is always mounted and shows itself only when it has something to say. */
export function Unasked({ children }: { children: ReactNode }) {
  return (
    <ErrorBoundary silent>
      <LazyFrame value={UNSEEN}>{children}</LazyFrame>
    </ErrorBoundary>
  )
}
