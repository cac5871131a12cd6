import { type RefObject, useLayoutEffect, useRef } from "react"
import { scrollerOf } from "./scroller-of.ts"

/**
 * Brings the person back to where they were, after something else was shown in the place of a list for a while. `list`
 * is its name while it is shown; null: the other thing is.
 */
export function usePlace(inside: RefObject<Element | null>, list: string | null): void {
  const left = useRef({ list: "", top: 0 })
  useLayoutEffect(() => {
    if (list === null) return
    const box = scrollerOf(inside.current) ?? document.documentElement
    if (left.current.list === list) box.scrollTop = left.current.top
    const note = () => {
      left.current = { list, top: box.scrollTop }
    }
    addEventListener("scroll", note, { capture: true, passive: true })
    return () => removeEventListener("scroll", note, true)
  }, [inside, list])
}
