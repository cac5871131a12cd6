import { useEffect, useState } from "react"

const SETTLE_MS = 700

/**
 * True for a moment after buttons have appeared or changed under a finger: a press that comes so soon was meant for what
 * stood there before. Who taps a deal in the list twice would pay it with the second tap.
 */
export function useJustChanged(what: string | number): boolean {
  const [settled, setSettled] = useState<string | number>()
  useEffect(() => {
    const timer = setTimeout(() => setSettled(what), SETTLE_MS)
    return () => clearTimeout(timer)
  }, [what])
  return settled !== what
}
