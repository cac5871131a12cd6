import { type RefObject, useLayoutEffect, useRef } from "react"

/**
 * What is being read stays under the eye when a chat moves up past it. The browser's own anchoring would follow the
 * chat that moved, up to the top of the list.
 */
export function useSteadyRows(list: RefObject<HTMLElement | null>, ids: readonly number[]): void {
  const before = useRef(ids)
  useLayoutEffect(() => {
    const old = before.current
    before.current = ids
    const box = list.current?.closest(".screen-body")
    if (!list.current || !box || old.every((id, index) => id === ids[index])) return
    const { top, height } = list.current.getBoundingClientRect()
    const passed = box.getBoundingClientRect().top - top
    // At the top of the list the newest one is what one wants to see.
    if (passed <= 0) return
    const rowHeight = height / ids.length
    const first = Math.floor(passed / rowHeight)
    // What gets news moves up itself; what is read is moved down by it, or follows when something above it goes.
    const shifts = old.slice(first, first + 9).map((id, index) => ids.indexOf(id) - first - index)
    const shift = shifts.find((by) => by >= 0) ?? shifts.sort((a, b) => a - b)[shifts.length >> 1] ?? 0
    if (shift !== 0) box.scrollTop += shift * rowHeight
  }, [list, ids])
}
