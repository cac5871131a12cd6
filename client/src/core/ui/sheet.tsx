import { type PointerEvent, type ReactNode, useEffect, useId, useRef, useState } from "react"
import { Backdrop } from "./backdrop.tsx"
import { cls } from "./cls.ts"
import { trackDrag } from "./gestures.ts"
import { IconBtn } from "./icon.tsx"
import { useLeave } from "./leave.ts"
import { useModalFocus } from "./modal-focus.ts"
import { LEVELS, levelAbove } from "./overlays.ts"
import css from "./sheet.module.css"
import { useDismiss } from "./use-dismiss.ts"

export interface SheetProps {
  open: boolean
  onClose?: () => void
  /** Without a title there is no title row and no close button. */
  title?: ReactNode
  children?: ReactNode
  /** 88 % of the window high, whatever the content. */
  tall?: boolean
  /** "over-viewer", "over-call": above a full-window viewer, above a call. */
  className?: string
}

/** A closed sheet is unmounted: its content starts anew with each opening. */
export function Sheet({ open, ...rest }: SheetProps) {
  return open ? <OpenSheet {...rest} /> : null
}

const SLOP = 10
const CLOSE_AT = 72
/** Content scrolled by less still counts as being at its top. */
const AT_TOP = 2

/** What is left above. A list that stands at its end, as a chat does, counts from there. */
const above = (box: Element) =>
  getComputedStyle(box).flexDirection === "column-reverse"
    ? box.scrollHeight - box.clientHeight + box.scrollTop
    : box.scrollTop

function OpenSheet({ onClose, title, children, tall, className }: Omit<SheetProps, "open">) {
  const classes = className?.split(" ") ?? []
  const own = classes.includes("over-call")
    ? LEVELS.overCall
    : classes.includes("over-viewer")
      ? LEVELS.overViewer
      : LEVELS.sheet
  const [level] = useState(() => levelAbove(own))
  const [offset, setOffset] = useState<number | null>(null)
  const sheet = useRef<HTMLDivElement>(null)
  const body = useRef<HTMLDivElement>(null)
  const pulling = useRef(false)
  const dropDrag = useRef(() => {})
  const titleId = useId()
  useModalFocus(sheet, body)
  useLeave(sheet, { transform: "translateY(70%)", opacity: 0 })
  // Also without onClose: "back" then goes to nothing, instead of closing what lies below.
  useDismiss(level, () => onClose?.())

  useEffect(() => {
    const element = sheet.current
    // The browser would take over the finger to scroll the body, which has nowhere to scroll to.
    const keepFinger = (event: TouchEvent) => {
      if (pulling.current && event.cancelable) event.preventDefault()
    }
    element?.addEventListener("touchmove", keepFinger, { passive: false })
    return () => {
      element?.removeEventListener("touchmove", keepFinger)
      dropDrag.current()
    }
  }, [])

  const onPointerDown = (press: PointerEvent<HTMLDivElement>) => {
    const target = press.target as HTMLElement
    if (target.closest("input, textarea, select") || target.isContentEditable) return
    // The body, or a list of its own within it.
    const scrolled = () => {
      for (let box: Element | null = target; box && box !== sheet.current; box = box.parentElement) {
        if (above(box) > AT_TOP) return true
      }
      return false
    }
    if (scrolled()) return
    dropDrag.current = trackDrag(press, {
      slop: 0,
      canStart: ({ dy }) => dy >= SLOP && !scrolled(),
      onStart: () => {
        pulling.current = true
      },
      onMove: ({ dy }) => {
        if (dy <= 0 || !scrolled()) setOffset(Math.max(0, dy - SLOP))
      },
      onEnd: ({ dy }, how) => {
        pulling.current = false
        setOffset(null)
        if (how !== "lost" && dy > SLOP + CLOSE_AT) onClose?.()
      },
    })
  }

  return (
    <Backdrop
      className={cls(css.backdrop, className)}
      style={level === own ? undefined : { zIndex: level }}
      onPress={() => onClose?.()}
    >
      <div
        ref={sheet}
        className={cls("sheet floating", css.sheet, tall && "tall", offset !== null && "dragging")}
        style={offset ? { transform: `translateY(${offset}px)` } : undefined}
        role="dialog"
        aria-modal="true"
        aria-labelledby={title ? titleId : undefined}
        tabIndex={-1}
        onPointerDown={onPointerDown}
      >
        <div className={css.grip} />
        {title && (
          <div className={css.head}>
            <h2 id={titleId} className={css.title}>
              {title}
            </h2>
            {onClose && (
              <IconBtn name="close" size={18} title="Закрыть" wayBack onClick={onClose} className={css.close} />
            )}
          </div>
        )}
        <div ref={body} className={cls("sheet-body", css.body)} tabIndex={-1}>
          {children}
        </div>
      </div>
    </Backdrop>
  )
}
