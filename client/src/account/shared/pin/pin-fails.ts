import { readJson, writeKey } from "@/core/base/storage.ts"

/** Wrong PINs in a row since the last right one, over restarts. */
interface PinFails {
  n: number
  /** End of the wait, ms since the epoch; 0 without one. */
  until: number
}

const KEY = "vm_pin_fails"
const LONGEST_MS = 60_000

/** No wait after the first two wrong PINs in a row, then 5, 10, 20, 40 and 60 s. */
export function waitAfter(n: number): number {
  return n < 3 ? 0 : Math.min(LONGEST_MS, 5_000 * 2 ** (n - 3))
}

export function getPinFails(): PinFails {
  const stored = readJson<Partial<PinFails>>(KEY)
  const n = Math.max(0, Math.trunc(Number(stored?.n)) || 0)
  const until = Number(stored?.until) || 0
  // A clock that was ahead when the end was stored would keep the owner out for months.
  const latest = Date.now() + LONGEST_MS
  if (until <= latest) return { n, until }
  setPinFails(n, latest)
  return { n, until: latest }
}

export function setPinFails(n: number, until = 0): void {
  writeKey(KEY, n === 0 ? null : JSON.stringify({ n, until }))
}
