import { useTick } from "./use-tick.ts"

/** Seconds since then, drawn anew with each; 0 without a beginning. `since`: milliseconds since 1970. */
export function useElapsedSec(since: number | undefined): number {
  useTick(Boolean(since))
  return since ? Math.max(0, Math.floor((Date.now() - since) / 1000)) : 0
}
