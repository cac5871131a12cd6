import { type ReactNode, useEffect, useRef, useState } from "react"
import { scrollerOf } from "./scroller-of.ts"
import { watchNear } from "./use-nearby.ts"

const STEP = 50
const NEAR_PX = 800

/**
 * The rows that are drawn of a list that may have thousands, and a mark to put where it goes on: as the person comes near
 * it, more are drawn. `fromEnd`: the list stands at its end, and goes on above. `place` keeps how many were drawn, for
 * a list that is made anew and scrolled to where the person had left it.
 */
export function useLongList<T>(
  items: T[] = [],
  fromEnd = false,
  place: { drawn?: number } = {},
): [rows: T[], more: ReactNode] {
  const [drawn, setDrawn] = useState(place.drawn ?? STEP)
  if (items.length <= drawn) return [items, null]
  const goOn = () => {
    place.drawn = drawn + STEP
    setDrawn(place.drawn)
  }
  const more = <More key={drawn} onNear={goOn} />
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
