import { useEffect, useRef } from "react"
import { isNative } from "../platform.ts"

interface Dismissable {
  level: number
  close: () => void
}

const open: Dismissable[] = []

function topmost(): Dismissable | undefined {
  // The hidden app must not change under the lock screen.
  if (document.body.classList.contains("vm-locked")) return undefined
  return open.reduce<Dismissable | undefined>((top, one) => (top && top.level > one.level ? top : one), undefined)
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
let steppedBack = false

function step(by: 1 | -1) {
  // A step that the browser drops raises no popstate; without the timer no later press would be understood.
  stepping = setTimeout(settle, 1000)
  history.go(by)
}

/** Brings the history in line with what is open now. */
function settle() {
  clearTimeout(stepping)
  stepping = undefined
  if (open.length > 0 && !onGuard()) {
    if (steppedBack) {
      // The guard just left still lies ahead. A new entry pushed without a touch in between would be skipped by the
      // browser at the next press, and that press would leave the app.
      steppedBack = false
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
  steppedBack = pressedBack
  if (pressedBack) closeTopmost()
  settleSoon()
}

function onKeyDown(event: KeyboardEvent) {
  if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return
  if (closeTopmost()) event.preventDefault()
}

function onAppBack(event: Event) {
  if (!event.defaultPrevented && closeTopmost()) event.preventDefault()
}

if (typeof window !== "undefined") {
  window.addEventListener("popstate", onPopState)
  window.addEventListener("keydown", onKeyDown)
  window.addEventListener("app:back", onAppBack)
}

/**
 * Escape, the window event "app:back" and the browser's back button close only the topmost of what is open: the highest
 * level, then the last opened.
 */
export function useDismiss(level: number, onClose: () => void, isOpen = true): void {
  const current = useRef(onClose)
  current.current = onClose
  useEffect(() => {
    if (!isOpen) return
    const one: Dismissable = { level, close: () => current.current() }
    open.push(one)
    settleSoon()
    return () => {
      open.splice(open.indexOf(one), 1)
      settleSoon()
    }
  }, [level, isOpen])
}
