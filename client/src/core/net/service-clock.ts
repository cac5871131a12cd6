const MINUTE = 60_000

/** Milliseconds that the service's clock is ahead of this device's, which may be an hour off. */
let ahead = 0

/**
 * `date`: the answer's header. The answer was made after it was asked for and before now: one that took long tells little,
 * and by a clock that is right nothing changes.
 */
export function noteServiceTime(date: string | null, asked: number): void {
  const at = Date.parse(date ?? "")
  // The header has whole seconds.
  if (!Number.isNaN(at)) ahead = Math.max(at - Date.now(), Math.min(ahead, at + 999 - asked))
}

/** People pick whole minutes, and look for them in the list. */
const wholeMinutes = () => Math.round(ahead / MINUTE) * MINUTE

/** For a time that somebody picked by this device's clock: the service's clock shows another one at that moment. */
export const toServiceTime = (picked: Date): string => new Date(picked.getTime() + wholeMinutes()).toISOString()

/** The same way back: what this device's clock will show. */
export const fromServiceTime = (time: string): Date => new Date(Date.parse(time) - wholeMinutes())
