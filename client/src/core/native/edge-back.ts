/*
 * Turns a swipe from the left edge into a step back. The touch listeners on the document judge the
 * gesture; goBack then offers it to the views by app:back and, if none takes it, presses the close
 * or back button of whatever is on top. Buttons are found by their Russian titles and labels, so
 * renaming one there means changing the selectors here.
 */
import { raise } from "../base/window-events.ts"

declare global {
  interface Window {
    /** True while the swipe goes back: rows that can be swiped too must ignore the same touch. */
    __vmIosEdgeBack?: boolean
  }
}

const BACK_BUTTONS =
  'button[title="Закрыть"],button[title="Назад"],button[aria-label="Закрыть"],button[aria-label="Назад"]'
const OVERLAYS = ".call-overlay,.live-screen,.vrec,.webapp,.tour"
const OVERLAY_BUTTONS =
  'button[aria-label="Свернуть звонок"],button[aria-label="Закрыть"],button[title="Закрыть"],button[title="Назад"]'
const NO_SWIPE = "input,textarea,select,[contenteditable]:not([contenteditable=false]),.call-mini,.folders,.ped canvas"

function shown(element: Element): boolean {
  const { display, visibility, opacity } = getComputedStyle(element)
  return element.isConnected && display !== "none" && visibility !== "hidden" && Number(opacity) !== 0
}

function visible(element: Element | null): element is HTMLElement {
  if (!element || !shown(element)) return false
  const { width, height } = element.getBoundingClientRect()
  return width > 1 && height > 1
}

function press(element: Element | null): boolean {
  if (!visible(element)) return false
  element.click()
  return true
}

function goBack(): void {
  if (!raise("app:back")) return

  const overlay = document.querySelector(OVERLAYS)
  if (overlay) {
    // An open overlay ends the search even if it has no button to press, so nothing beneath it is
    // closed.
    press(overlay.querySelector(OVERLAY_BUTTONS))
    return
  }
  // Later in the document is taken as higher up, so the last layer goes first. One with nothing to
  // press is passed over.
  for (const layer of [...document.querySelectorAll(".vm-layer")].reverse()) {
    // A layer has no box of its own when all it holds is fixed to the window.
    if (!shown(layer)) continue
    if (press(layer.querySelector(BACK_BUTTONS)) || press(layer.querySelector(".sheet-backdrop"))) return
  }
  const buttons = document.querySelectorAll('button[title="Назад"],button[aria-label="Назад"]')
  press([...buttons].reverse().find(visible) ?? null)
}

/** An iPhone has no back button: a swipe from the left edge takes its place. */
export function installIosEdgeBack(): void {
  let start: { x: number; y: number } | null = null

  const onStart = (event: TouchEvent) => {
    // A second finger makes this null and thereby calls off a swipe already begun.
    const touch = event.touches.length === 1 ? event.touches[0]! : null
    const free = touch && touch.clientX <= 28 && !(event.target as Element).closest?.(NO_SWIPE)
    start = free ? { x: touch.clientX, y: touch.clientY } : null
  }
  const onEnd = (event: TouchEvent) => {
    const touch = event.changedTouches[0]
    const from = start
    start = null
    if (!from || !touch) return
    const dx = touch.clientX - from.x
    // At least 72 px to the right, and at most 0.7 of that up or down: a swipe of 100 px may stray
    // by 70.
    if (dx < 72 || Math.abs(touch.clientY - from.y) > 0.7 * dx) return
    window.__vmIosEdgeBack = true
    try {
      goBack()
    } finally {
      // Cleared in a later task, so the flag still stands for the other handlers of this same
      // touchend.
      setTimeout(() => {
        window.__vmIosEdgeBack = false
      })
    }
  }
  // Capturing at the document comes before the handlers of the rows, which can then see the flag.
  const options = { capture: true, passive: true }
  document.addEventListener("touchstart", onStart, options)
  document.addEventListener("touchend", onEnd, options)
  document.addEventListener("touchcancel", () => (start = null), options)
}
