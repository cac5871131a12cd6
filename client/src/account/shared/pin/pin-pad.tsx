import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from "react"
import { Icon } from "@/core/ui/kit.ts"
import css from "./pin-pad.module.css"

interface Props {
  title: string
  error?: string
  /** Digits of a whole PIN, and those entered. */
  length: number
  filled: number
  shake?: boolean
  /** The key at the bottom left. */
  left?: ReactNode
  onDigit: (digit: string) => void
  onErase: () => void
}

/** Title, dots and number keys; the keys of a keyboard do the same. */
export function PinPad({ title, error, length, filled, shake = false, left, onDigit, onErase }: Props) {
  const root = useRef<HTMLDivElement>(null)
  const typeDigit = useEffectEvent(onDigit)
  const erase = useEffectEvent(onErase)

  // Whoever sees the pad types at once: none of the digits may be lost.
  useLayoutEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.ctrlKey || event.metaKey || event.altKey) return
      // A pad in the settings stays mounted behind the app lock: digits typed there belong to the lock alone.
      if (!root.current?.getClientRects().length) return
      if (/^\d$/.test(event.key)) typeDigit(event.key)
      else if (event.key === "Backspace") erase()
    }
    window.addEventListener("keydown", onKey)
    return () => window.removeEventListener("keydown", onKey)
  }, [])

  return (
    <div ref={root} className={css.pad}>
      <h2 className={css.title} aria-live="polite">
        {title}
      </h2>
      {error && (
        <p className={css.error} role="alert">
          {error}
        </p>
      )}
      <div className={`${css.dots} ${shake ? css.shake : ""}`} role="img" aria-label={`Введено ${filled} из ${length}`}>
        {Array.from({ length }, (_, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the dots are their places
          <i key={i} className={i < filled ? css.full : ""} />
        ))}
      </div>
      <div className={css.keys}>
        {[..."123456789"].map((digit) => (
          <button key={digit} type="button" onClick={() => onDigit(digit)}>
            {digit}
          </button>
        ))}
        {left ?? <span />}
        <button type="button" onClick={() => onDigit("0")}>
          0
        </button>
        <button type="button" className={css.plain} aria-label="Стереть" title="Стереть" onClick={onErase}>
          <Icon name="delete" size={24} />
        </button>
      </div>
    </div>
  )
}

export function PadKey({ label, onClick, children }: { label: string; onClick: () => void; children?: ReactNode }) {
  return (
    <button type="button" className={css.plain} aria-label={label} onClick={onClick}>
      {children ?? label}
    </button>
  )
}
