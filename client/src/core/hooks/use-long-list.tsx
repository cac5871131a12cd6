import { type ReactNode, useEffect, useRef, useState } from "react"
import { scrollerOf } from "./scroller-of.ts"
import { watchNear } from "./use-nearby.ts"

const STEP = 50
const NEAR_PX = 800

/**
 * The rows that are drawn of a list that may have thousands, and a mark to put where it goes on: as the person comes near
 * it, more are drawn. `fromEnd`: the list stands at its end, and goes on above.
 */
export function useLongList<T>(items: T[] = [], fromEnd = false): [rows: T[], more: ReactNode] {
  const [drawn, setDrawn] = useState(STEP)
  if (items.length <= drawn) return [items, null]
  const more = <More key={drawn} onNear={() => setDrawn(drawn + STEP)} />
  return [fromEnd ? items.slice(-drawn) : items.slice(0, drawn), more]
}

function More({ onNear }: { onNear: () => void }) {
  const mark = useRef<HTMLSpanElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step has a mark of its own
  useEffect(() => {
    const element = mark.current!
    return watchNear(element, scrollerOf(element), NEAR_PX, (isNear) => isNear && onNear())
  }, [])
  return <span ref={mark} />
}
