import { type MouseEvent as ReactMouseEvent, type PointerEvent as ReactPointerEvent, useEffect, useRef } from "react"
import { isIOS, isNative } from "../base/platform.ts"

/** In px of the window, where nothing else is told. */
export interface Point {
  x: number
  y: number
}

export interface Drag {
  /** Travel from the press, px. */
  dx: number
  dy: number
  event: PointerEvent
}

/** "up": let go. "cancel": the system took the pointer. "lost": a second finger came, or the mouse button went up unseen. */
export type DragEnd = "up" | "cancel" | "lost"

export interface DragOptions {
  /** Follows this direction only; a drag that sets off the other way is left to the page. The element needs the matching `touch-action`. */
  axis?: "x" | "y"
  /** The drag starts when the pointer has gone farther than this, px. */
  slop?: number
  /** How many times longer the way along the axis must be than the way across it. */
  ratio?: number
  /** Asked on each move until the drag starts; false holds it back. */
  canStart?: (drag: Drag) => boolean
  onStart?: (drag: Drag) => void
  onMove?: (drag: Drag) => void
  /** Called only after a start. */
  onEnd?: (drag: Drag, how: DragEnd) => void
  /** The click that the release causes reaches nothing. On by default. */
  swallowClick?: boolean
  /** False: whoever has the pointer keeps it, and hears of its end too. */
  capture?: boolean
}

const CLICK_AFTER_MS = 350

function swallow(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}

/** Stops the click or the system's menu that follows a release; a new press, or 350 ms, ends the wait. */
function swallowNextClick() {
  const stop = () => {
    clearTimeout(timer)
    window.removeEventListener("click", onClick, true)
    window.removeEventListener("contextmenu", onClick, true)
    window.removeEventListener("pointerdown", stop, true)
  }
  const onClick = (event: Event) => {
    swallow(event)
    stop()
  }
  const timer = setTimeout(stop, CLICK_AFTER_MS)
  window.addEventListener("click", onClick, true)
  window.addEventListener("contextmenu", onClick, true)
  window.addEventListener("pointerdown", stop, true)
}

/** A swipe from the left edge of the iOS shell goes back; nothing else may follow the same finger. */
const EDGE_BACK_PX = 28
function belongsToEdgeBack(event: PointerEvent): boolean {
  if (!isNative || !isIOS || event.clientX > EDGE_BACK_PX) return false
  return !(event.target as Element).closest(".folders, .call-mini")
}

/** Follows one pointer from its press: call it in `onPointerDown`. Returns what drops the drag. */
export function trackDrag(
  press: ReactPointerEvent | PointerEvent,
  { axis, slop = 10, ratio = 1.2, canStart, onStart, onMove, onEnd, swallowClick = true, capture = true }: DragOptions,
): () => void {
  const down = "nativeEvent" in press ? press.nativeEvent : press
  const element = press.currentTarget as HTMLElement
  if (down.button !== 0 || !down.isPrimary || (axis === "x" && belongsToEdgeBack(down))) return () => {}

  let started = false
  let last: Drag = { dx: 0, dy: 0, event: down }
  const listeners = new AbortController()

  const finish = (how: DragEnd) => {
    if (listeners.signal.aborted) return
    listeners.abort()
    if (!started) return
    if (swallowClick) swallowNextClick()
    onEnd?.(last, how)
  }

  const move = (event: PointerEvent) => {
    if (event.pointerId !== down.pointerId) return
    if (event.pointerType === "mouse" && event.buttons === 0) return finish("lost")
    last = { dx: event.clientX - down.clientX, dy: event.clientY - down.clientY, event }
    if (!started) {
      const [x, y] = [Math.abs(last.dx), Math.abs(last.dy)]
      if (Math.max(x, y) <= slop) return
      if (axis && (axis === "x" ? x <= y * ratio : y <= x * ratio)) return finish("lost")
      if (canStart && !canStart(last)) return
      started = true
      try {
        if (capture) element.setPointerCapture(event.pointerId)
      } catch {
        // The pointer may be gone already; the window still hears of it.
      }
      onStart?.(last)
    }
    onMove?.(last)
  }

  const up = (event: PointerEvent) => {
    if (event.pointerId !== down.pointerId) return
    last = { dx: event.clientX - down.clientX, dy: event.clientY - down.clientY, event }
    finish("up")
  }

  const options = { capture: true, signal: listeners.signal }
  window.addEventListener("pointermove", move, options)
  window.addEventListener("pointerup", up, options)
  window.addEventListener("pointercancel", (event) => event.pointerId === down.pointerId && finish("cancel"), options)
  window.addEventListener("pointerdown", (event) => event.pointerId !== down.pointerId && finish("lost"), options)
  return () => finish("lost")
}

export interface PressOptions {
  ms?: number
  /** A pointer that goes farther than this is no press, px. */
  slop?: number
}

/**
 * Waits for one press to last: call it in `onPointerDown`. Returns what drops it. Of a press that fired, the click and
 * the system's own long press are swallowed. For long lists, whose rows need no state of their own then; everything else
 * has `useLongPress`.
 */
export function trackPress<E extends HTMLElement>(
  { nativeEvent: down, currentTarget: element }: ReactPointerEvent<E>,
  onLongPress: (event: MouseEvent, element: E) => void,
  { ms = 450, slop = 10 }: PressOptions = {},
): () => void {
  if (down.button !== 0 || !down.isPrimary) return () => {}
  const listeners = new AbortController()
  const options = { capture: true, signal: listeners.signal }
  let fired = false
  const timer = setTimeout(() => {
    fired = true
    // The system's long press comes a moment later, to whatever this one has opened under the finger.
    window.addEventListener("contextmenu", swallow, options)
    onLongPress(down, element)
  }, ms)
  const stop = () => {
    clearTimeout(timer)
    listeners.abort()
  }
  const move = (at: PointerEvent) => {
    if (Math.hypot(at.clientX - down.clientX, at.clientY - down.clientY) > slop) clearTimeout(timer)
  }
  const end = () => {
    stop()
    if (fired) swallowNextClick()
  }
  window.addEventListener("pointermove", move, options)
  window.addEventListener("pointerup", end, options)
  window.addEventListener("pointercancel", end, options)
  // A second finger.
  window.addEventListener("pointerdown", end, options)
  return stop
}

export interface LongPressOptions extends PressOptions {
  /** The right mouse button and the system's own long press count too; the system menu stays away. */
  contextMenu?: boolean
}

/** Handlers for the element. */
export function useLongPress<E extends HTMLElement = HTMLElement>(
  onLongPress: (event: MouseEvent, element: E) => void,
  { contextMenu = false, ...options }: LongPressOptions = {},
) {
  const current = useRef(onLongPress)
  current.current = onLongPress
  const stop = useRef(() => {})
  useEffect(() => () => stop.current(), [])

  const onPointerDown = (event: ReactPointerEvent<E>) => {
    stop.current()
    stop.current = trackPress(event, (down, element) => current.current(down, element), options)
  }

  const onContextMenu = (event: ReactMouseEvent<E>) => {
    if (!contextMenu) return
    event.preventDefault()
    stop.current()
    current.current(event.nativeEvent, event.currentTarget)
  }
  return { onPointerDown, onContextMenu }
}
