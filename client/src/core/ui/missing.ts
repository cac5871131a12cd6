import type { LazyScreen } from "./lazy-screen.tsx"

/**
 * Stands for a screen that is not built yet: whatever would open it is not shown. Its line in `screens.ts` becomes a
 * `lazyScreen`, and the conditions where it is used go.
 */
export const missing = <P extends object = object>(): LazyScreen<P> | undefined => undefined
