import { type RefObject, useLayoutEffect, useState } from "react"

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [contenteditable="true"], [tabindex]:not([tabindex="-1"])'

/** Where the focus was before each box opened. */
const cameFrom = new WeakMap<Element, Element | null>()

/** The element itself, or where the focus was before the closed box that held it. */
function stillThere(element: Element | null): Element | null {
  let target = element
  while (target && !target.isConnected) {
    let box: Element | null = target
    while (box && !cameFrom.has(box)) box = box.parentElement
    target = box && (cameFrom.get(box) ?? null)
  }
  return target
}

/** Keeps the keyboard's focus in the box while it is shown, and gives it back to where it was. */
export function useModalFocus(ref: RefObject<HTMLElement | null>): void {
  // Asked while drawing: an input with autoFocus takes the focus before any effect runs.
  const [before] = useState(() => document.activeElement)

  useLayoutEffect(() => {
    const box = ref.current
    if (!box) return
    cameFrom.set(box, before)
    if (!box.contains(document.activeElement)) box.focus({ preventScroll: true })

    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Tab" || event.defaultPrevented) return
      const stops = [...box.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.getClientRects().length > 0)
      const [first, last] = [stops[0], stops.at(-1)]
      const at = document.activeElement
      const leaves = event.shiftKey ? at === first || at === box : at === last
      if (first && !leaves) return
      event.preventDefault()
      const next = event.shiftKey ? last : first
      next?.focus()
    }
    box.addEventListener("keydown", onKeyDown)
    return () => {
      box.removeEventListener("keydown", onKeyDown)
      const at = document.activeElement
      if (at !== document.body && !box.contains(at)) return
      const target = stillThere(before)
      if (target instanceof HTMLElement && target !== document.body) target.focus({ preventScroll: true })
    }
  }, [ref, before])
}
