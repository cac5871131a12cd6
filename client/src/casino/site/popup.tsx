import { type ReactNode, useEffect, useRef, useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import css from "./header.module.css"

/** For a press in a menu: it closes once a link or a button in it was pressed. */
export const isPressed = ({ target }: { target: EventTarget }) => (target as Element).closest("a, button") !== null

interface Props {
  label: string
  className?: string
  /** The button's content. */
  face: ReactNode
  onOpen?: () => void
  children: ReactNode
}

/** A button of the header with what unfolds below it. */
export function Popup({ label, className, face, onOpen, children }: Props) {
  const [isOpen, setOpen] = useState(false)
  const box = useRef<HTMLDivElement>(null)
  const close = () => setOpen(false)
  useDismiss(LEVELS.menu, close, isOpen)
  useEffect(() => {
    if (!isOpen) return
    const onPress = ({ target }: Event) => {
      if (!box.current?.contains(target as Node)) setOpen(false)
    }
    document.addEventListener("pointerdown", onPress)
    return () => document.removeEventListener("pointerdown", onPress)
  }, [isOpen])
  return (
    <div ref={box}>
      <button
        type="button"
        className={className}
        title={label}
        aria-label={label}
        aria-expanded={isOpen}
        onClick={() => {
          if (!isOpen) onOpen?.()
          setOpen(!isOpen)
        }}
      >
        {face}
      </button>
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only hears of its links and buttons
        // biome-ignore lint/a11y/useKeyWithClickEvents: it only hears of its links and buttons
        <div className={cls("floating", css.popup)} onClick={(event) => isPressed(event) && close()}>
          {children}
        </div>
      )}
    </div>
  )
}
