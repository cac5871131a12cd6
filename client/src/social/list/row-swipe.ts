import { type PointerEvent, useEffect, useRef, useState } from "react"
import { type Drag, trackDrag } from "@/core/ui/gestures.ts"
import type { IconName } from "@/core/ui/icon.tsx"

export interface SwipeAction {
  icon: IconName
  label: string
  run: () => Promise<unknown>
}

const CHAT_SWIPE_THRESHOLD = 76
const FARTHEST = 1.6 * CHAT_SWIPE_THRESHOLD
const BACK_MS = 200

interface RowSwipe {
  swipeLeft: SwipeAction | null
  swipeRight: SwipeAction | null
}

/**
 * A finger moves the row sideways, one action each way. The element itself moves, so that no move draws anything anew;
 * what lies behind the row is drawn only while `open`.
 */
export function useRowSwipe(find: () => RowSwipe, run: (action: SwipeAction) => void) {
  const [open, setOpen] = useState<RowSwipe | null>(null)
  const drop = useRef(() => {})
  /** Puts the row back as it was; called once it has slid home, or earlier when it leaves the screen. */
  const settle = useRef(() => {})

  useEffect(
    () => () => {
      drop.current()
      settle.current()
    },
    [],
  )

  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    if (press.pointerType !== "touch") return
    const face = press.currentTarget
    const row = face.parentElement!
    const actions = find()
    const actionFor = ({ dx }: Drag) => (dx < 0 ? actions.swipeLeft : actions.swipeRight)
    let armed = false

    const arm = (on: boolean) => {
      if (on && !armed) navigator.vibrate?.(10)
      armed = on
      row.toggleAttribute("data-armed", on)
    }
    drop.current = trackDrag(press, {
      axis: "x",
      ratio: 1.3,
      canStart: (drag) => actionFor(drag) !== null,
      onStart() {
        settle.current()
        face.style.transition = "none"
        setOpen(actions)
      },
      onMove(drag) {
        const dx = actionFor(drag) ? Math.max(-FARTHEST, Math.min(FARTHEST, drag.dx)) : 0
        face.style.transform = `translateX(${dx}px)`
        row.dataset.swipe = dx < 0 ? "l" : "r"
        arm(Math.abs(dx) >= CHAT_SWIPE_THRESHOLD)
      },
      onEnd(drag, how) {
        const action = how === "up" && armed && !window.__vmIosEdgeBack ? actionFor(drag) : null
        face.style.transition = `transform ${BACK_MS}ms ease`
        face.style.transform = ""
        const timer = setTimeout(() => settle.current(), BACK_MS)
        settle.current = () => {
          clearTimeout(timer)
          settle.current = () => {}
          row.removeAttribute("data-swipe")
          arm(false)
          setOpen(null)
        }
        if (action) run(action)
      },
    })
  }
  return { open, onPointerDown, drop: () => drop.current() }
}
