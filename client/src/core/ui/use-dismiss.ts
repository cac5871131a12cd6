import { useContext, useEffect, useEffectEvent, useRef } from "react"
import { isNative } from "../base/platform.ts"
import { Aside } from "./aside.ts"
import { isLocked, OverLock } from "./use-locked.ts"

interface Dismissable {
  level: number
  /** Rises with each opening. */
  order: number
  overLock: boolean
  close: () => void
}

const open: Dismissable[] = []
let opened = 0

function topmost(): Dismissable | undefined {
  // The hidden app must not change under the lock screen.
  const seen = open.filter(({ overLock }) => overLock || !isLocked())
  return seen.sort((a, b) => a.level - b.level || a.order - b.order).at(-1)
}

function closeTopmost(): boolean {
  const top = topmost()
  top?.close()
  return top !== undefined
}

// While something can be closed, one history entry of ours lies on top, so that the browser's back button has
// something to go back from. The phone shells report "back" as an event and need none.
const GUARD = "vmGuard"
const onGuard = () => (history.state as Record<string, unknown> | null)?.[GUARD] === true
let guardedUrl: string | null = null
/** Set while the browser carries out a step of ours: the popstate it causes is nobody's press. */
let stepping: ReturnType<typeof setTimeout> | undefined
/** The last press of "back" left the guard, and nothing was pushed since. */
let wentBack = false

function step(by: 1 | -1) {
  // A step that the browser drops raises no popstate; without the timer no later press would be understood. A busy
  // machine takes more than a second for it, and a second step would leave the page.
  stepping = setTimeout(settle, 3000)
  history.go(by)
}

/** Brings the history in line with what is open now. */
function settle() {
  clearTimeout(stepping)
  stepping = undefined
  if (open.length > 0 && !onGuard()) {
    if (wentBack) {
      // The guard just left still lies ahead. A new entry pushed without a touch in between would be skipped by the
      // browser at the next press, and that press would leave the app.
      wentBack = false
      step(1)
    } else {
      try {
        history.pushState({ ...history.state, [GUARD]: true }, "")
      } catch {
        // Some browsers refuse many entries in a short time: back then leaves the page as it would without us.
      }
    }
  } else if (open.length === 0 && onGuard()) {
    step(-1)
  }
  if (open.length === 0) wentBack = false
  guardedUrl = onGuard() ? location.href : null
}

function settleSoon() {
  if (!isNative && stepping === undefined) setTimeout(() => stepping === undefined && settle())
}

function onPopState() {
  if (stepping !== undefined) return settle()
  // A link to another place of the page raises popstate too; only the way back from the guard keeps the address.
  const pressedBack = guardedUrl === location.href && !onGuard()
  guardedUrl = null
  wentBack = pressedBack
  if (pressedBack && open.length === 0) return step(-1)
  if (pressedBack) closeTopmost()
  // What lay below needs the guard back at once: a second quick press would leave the app.
  if (pressedBack && open.length > 1) settle()
  else settleSoon()
}

function onKeyDown(event: KeyboardEvent) {
  if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return
  if (closeTopmost()) event.preventDefault()
}

function onAppBack(event: Event) {
  if (!event.defaultPrevented && closeTopmost()) event.preventDefault()
}

if (typeof window !== "undefined") {
  // Loaded again with something open, the page starts on a guard of nothing: the way back goes past it.
  if (onGuard()) guardedUrl = location.href
  window.addEventListener("popstate", onPopState)
  window.addEventListener("keydown", onKeyDown)
  window.addEventListener("app:back", onAppBack)
}

/**
 * Escape, the window event "app:back" and the browser's back button close only the topmost of what is open: the highest
 * level, then the last opened.
 */
export function useDismiss(level: number, onClose: () => void, wanted = true): void {
  const isOpen = !useContext(Aside) && wanted
  const overLock = useContext(OverLock)
  const close = useEffectEvent(onClose)
  // Counted while drawing: of two that open at once the inner one is the later, but its effects run first.
  const order = useRef(0)
  if (!isOpen) order.current = 0
  else order.current ||= ++opened

  useEffect(() => {
    if (!isOpen) return
    const entry: Dismissable = { level, order: order.current, overLock, close }
    open.push(entry)
    settleSoon()
    return () => {
      open.splice(open.indexOf(entry), 1)
      settleSoon()
    }
  }, [level, isOpen, overLock])
}
