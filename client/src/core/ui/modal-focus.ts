import { type RefObject, useContext, useLayoutEffect, useRef, useState } from "react"
import { Aside } from "./aside.ts"

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), summary, [contenteditable="true"], [tabindex]:not([tabindex="-1"])'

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

const follows = (later: Element, earlier: Element) =>
  (earlier.compareDocumentPosition(later) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

const boxes = new Set<HTMLElement>()

function isOnTop(box: HTMLElement): boolean {
  const { left, top, width, height } = box.getBoundingClientRect()
  return box.contains(document.elementFromPoint(left + width / 2, top + height / 2))
}

function holdTab(event: KeyboardEvent) {
  if (event.key !== "Tab" || event.defaultPrevented) return
  const at = document.activeElement ?? document.body
  // A focused button that goes disabled leaves the focus to the page: the next Tab would go on below the box.
  const lost = at === document.body
  const box = [...boxes].find((shown) => (lost ? isOnTop(shown) : shown.contains(at)))
  if (!box) return
  const stops = [...box.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.getClientRects().length > 0)
  const ahead = stops.some((stop) => (event.shiftKey ? follows(at, stop) : follows(stop, at)))
  if (ahead && !lost) return
  event.preventDefault()
  stops.at(event.shiftKey ? -1 : 0)?.focus()
}

/**
 * Keeps the keyboard's focus in the box while it is shown, and gives it back to where it was. It begins in `start`, the
 * part that scrolls: the arrow keys move what has the focus.
 */
export function useModalFocus(ref: RefObject<HTMLElement | null>, start = ref): void {
  // Asked while drawing: an input with autoFocus takes the focus before any effect runs.
  const [before] = useState(() => document.activeElement)
  const within = useRef<Element | null>(null)
  const aside = useContext(Aside)

  useLayoutEffect(() => {
    const box = ref.current
    if (!box || aside) return
    cameFrom.set(box, before)
    if (boxes.size === 0) document.addEventListener("keydown", holdTab)
    boxes.add(box)
    const first = (within.current ?? start.current) as HTMLElement | null
    if (!box.contains(document.activeElement)) first?.focus({ preventScroll: true })

    return () => {
      boxes.delete(box)
      if (boxes.size === 0) document.removeEventListener("keydown", holdTab)
      const at = document.activeElement
      // Hidden and shown again, a box goes on where it was.
      within.current = box.contains(at) ? at : null
      if (at !== document.body && !within.current) return
      const target = stillThere(before)
      if (target instanceof HTMLElement && target !== document.body) target.focus({ preventScroll: true })
    }
  }, [ref, start, before, aside])
}
