import type { ReactNode } from "react"
import css from "./figures.module.css"

interface Figure {
  label: string
  value: ReactNode
  /** Money that is held by something still open, such as a deal. */
  isHeld?: boolean
}

/** A few numbers beside each other. */
export function Figures({ of }: { of: Figure[] }) {
  return (
    <dl className={css.figures}>
      {of.map(({ label, value, isHeld }) => (
        <div key={label}>
          <dd className={isHeld ? css.held : undefined}>{value}</dd>
          <dt>{label}</dt>
        </div>
      ))}
    </dl>
  )
}
