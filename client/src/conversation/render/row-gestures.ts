import type { MouseEvent as ReactMouseEvent, PointerEvent as ReactPointerEvent } from "react"
import { trackDrag, trackPress } from "@/core/ui/gestures.ts"
import { hasServerId } from "../shared/message.ts"
import type { MessageRowProps } from "./row-props.ts"

/** A swipe this long answers the message. */
const SWIPE_REPLY_PX = 64
const SWIPE_MAX_PX = 1.4 * SWIPE_REPLY_PX
const SWIPE_BACK_MS = 200

type Row = Pick<MessageRowProps, "msg" | "actions" | "selecting" | "textPick">

/** Ends the one press that is watched. Kept here, not in each of thousands of rows. */
const noPress = () => {}
let stopPress = noPress
// Let go with the press: it holds the bubble, and with that the whole chat, which may be closed by then.
for (const end of ["pointerup", "pointercancel"]) {
  globalThis.addEventListener?.(end, () => {
    stopPress = noPress
  })
}

export const clearSelection = () => getSelection()?.removeAllRanges()

function open({ msg, actions, selecting }: Row, event: MouseEvent, bubble: HTMLElement): void {
  clearSelection()
  if (!selecting) actions.onLongPress?.(msg, event, bubble)
  else if (hasServerId(msg)) actions.onSelect?.(msg)
}

/** Touches of the bubble: held, it opens the menu; pulled aside, it is answered. */
export function onBubblePress(event: ReactPointerEvent<HTMLElement>, row: Row): void {
  stopPress()
  if (row.textPick || event.pointerType === "mouse") return
  const stopSwipe = trackSwipe(event, row)
  stopPress = trackPress(event, (down, bubble) => {
    stopSwipe()
    if (bubble.isConnected) open(row, down, bubble)
  })
}

/** The right mouse button, and the system's own long press. */
export function onBubbleMenu(event: ReactMouseEvent<HTMLElement>, row: Row): void {
  if (row.textPick) return
  event.preventDefault()
  stopPress()
  open(row, event.nativeEvent, event.currentTarget)
}

export function onBubbleDoubleClick(event: ReactMouseEvent, { msg, actions, selecting, textPick }: Row): void {
  if (selecting || textPick || !hasServerId(msg)) return
  if ((event.target as Element).closest("a, button, video, audio, img, [role=link], [role=button]")) return
  clearSelection()
  actions.onDoubleTap?.(msg, { x: event.clientX, y: event.clientY })
}

function trackSwipe(event: ReactPointerEvent<HTMLElement>, { msg, actions, selecting }: Row): () => void {
  const { onSwipeReply } = actions
  if (!onSwipeReply || selecting || !hasServerId(msg)) return () => {}
  const bubble = event.currentTarget
  const line = bubble.parentElement!
  let reached = false
  // Past React: nothing is drawn anew while the finger moves.
  return trackDrag(event, {
    axis: "x",
    slop: 8,
    onMove({ dx }) {
      const offset = Math.max(-SWIPE_MAX_PX, Math.min(SWIPE_MAX_PX, dx))
      bubble.style.transform = `translateX(${offset}px)`
      line.style.setProperty("--swiped", String(Math.min(1, Math.abs(offset) / SWIPE_REPLY_PX)))
      line.dataset.swipe = offset < 0 ? "left" : "right"
      const reaches = Math.abs(offset) >= SWIPE_REPLY_PX
      if (reaches && !reached) navigator.vibrate?.(12)
      reached = reaches
    },
    onEnd(_, how) {
      const { transform } = bubble.style
      bubble.style.transform = ""
      delete line.dataset.swipe
      bubble.animate([{ transform }, { transform: "none" }], { duration: SWIPE_BACK_MS, easing: "ease-out" })
      if (reached && how === "up") onSwipeReply(msg)
    },
  })
}
