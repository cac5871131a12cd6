/*
 * Holds the windows a call is shown in. Frame draws a full overlay, a picture-in-picture form or a
 * draggable pill, and marks the body while the full form is up; CallRoom is a modal that fills the
 * window instead. useCallWindow keeps the minimised flag, the stacking level and the clock, and
 * reports mask errors as toasts.
 */
import { type PointerEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react"
import { useElapsedSec } from "@/core/hooks/use-elapsed-sec.ts"
import { cls } from "@/core/ui/cls.ts"
import { trackDrag } from "@/core/ui/gestures.ts"
import { Icon, IconBtn, Modal, useToast } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import css from "./call.module.css"
import { HANG_UP } from "./call-controls.tsx"
import { fmtCallClock } from "./video.ts"

type Running = { status: string; since?: number; maskError?: string | null } | null

/** The window of a call, which may be small while it runs. */
export function useCallWindow(call: Running) {
  const toast = useToast()
  const [minimised, setMinimised] = useState(false)
  const [level] = useState(() => levelAbove(LEVELS.call))
  const time = fmtCallClock(useElapsedSec(call?.since))
  // The line around it is read out when it changes: not with each second.
  const clock = <time aria-live="off">{time}</time>
  const isActive = call?.status === "active"
  const maskError = call?.maskError
  // Small is for an active call only: once the status is anything else, the flag drops, and the
  // next call doesn't begin minimised.
  useEffect(() => {
    if (!isActive) setMinimised(false)
  }, [isActive])
  useEffect(() => {
    if (maskError) toast(maskError, "error")
  }, [maskError, toast])
  return { level, clock, minimised, setMinimised }
}

interface FrameProps {
  isPill: boolean
  /**
   * Has no effect while isPill is true.
   */
  pip?: boolean
  level: number
  onRestore: () => void
  children: ReactNode
}

/** One element for all views: the sound in it must not begin anew. */
export function Frame({ isPill, pip, level, onRestore, children }: FrameProps) {
  // Null until the first drag; up to then the stylesheet alone places the pill.
  const [place, setPlace] = useState<{ left: string; top: string } | null>(null)
  const drop = useRef(() => {})
  // The ref is read at unmounting, not at mounting, so the cleanup reaches the latest drag.
  useEffect(() => () => drop.current(), [])
  const isFull = !isPill && !pip
  // A layout effect sets the class before the browser paints. Its cleanup takes the class away on
  // unmounting too, so the page isn't left marked after the call.
  useLayoutEffect(() => {
    document.body.classList.toggle("vm-in-call", isFull)
    return () => document.body.classList.remove("vm-in-call")
  }, [isFull])
  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    // Measured once per press, as dx and dy are added to this starting place. A pill 160 wide at
    // left 200, moved by 30, gets clamp(4px, 230px, 100vw - 164px), which keeps 4px free on both
    // sides.
    const box = press.currentTarget.getBoundingClientRect()
    // Reckoned by the browser: in a window made smaller it stays inside.
    const within = (value: number, size: number, room: string) => `clamp(4px, ${value}px, ${room} - ${size + 4}px)`
    drop.current = trackDrag(press, {
      slop: 3,
      onMove: ({ dx, dy }) =>
        setPlace({
          left: within(box.left + dx, box.width, "100vw"),
          top: within(box.top + dy, box.height, "100dvh"),
        }),
    })
  }
  if (!isPill) {
    return (
      <div className={cls("call-overlay", css.overlay, pip && css.pip)} style={{ zIndex: level }}>
        {children}
      </div>
    )
  }
  // After a drag, left and top decide the place; right and bottom turn to auto so that those of
  // the stylesheet don't compete.
  return (
    <div
      className={cls("call-mini", css.pill)}
      style={{ zIndex: level, ...(place && { ...place, right: "auto", bottom: "auto" }) }}
    >
      {children}
      <button
        type="button"
        className={css.restore}
        aria-label="Вернуться к звонку"
        onPointerDown={onPointerDown}
        onClick={onRestore}
      />
    </div>
  )
}

interface PillButtonsProps {
  muted: boolean
  /**
   * Both the tooltip and the accessible name, since the button shows just an icon.
   */
  hangUp?: string
  onToggleMute: () => void
  onHangup: () => void
}

export function PillButtons({ muted, hangUp = "Завершить", onToggleMute, onHangup }: PillButtonsProps) {
  return (
    <>
      <IconBtn
        name={muted ? "micOff" : "mic"}
        title={muted ? "Включить микрофон" : "Выключить микрофон"}
        className={cls(css.pillButton, muted && css.off)}
        size={20}
        onClick={onToggleMute}
      />
      <button
        type="button"
        className={cls(css.pillButton, css.hang)}
        aria-label={hangUp}
        title={hangUp}
        onClick={onHangup}
      >
        <Icon name="phone" size={20} style={HANG_UP.iconStyle} />
      </button>
    </>
  )
}

interface RoomProps {
  label: string
  className?: string
  /** Missing: there is nowhere to go back to. */
  onBack?: () => void
  children: ReactNode
}

/** A call that fills the window. */
export function CallRoom({ label, className, onBack, children }: RoomProps) {
  // Above whatever lies below the call, a broadcast too.
  const [level] = useState(() => levelAbove(LEVELS.call))
  // Without onBack a wish to close does nothing, and the room stays open.
  return (
    <Modal className={cls(css.full, className)} label={label} level={level} onClose={() => onBack?.()}>
      {children}
    </Modal>
  )
}

export const Safe = () => (
  <p className={css.safe}>
    <Icon name="lock" size={13} /> Защищено сквозным шифрованием
  </p>
)
