import type { ReactNode } from "react"
import css from "./cabinet.module.css"

/** Numbers beside each other, by their names. */
export const CabinetFigures = ({ of }: { of: Record<string, ReactNode> }) => (
  <dl className={css.figures}>
    {Object.entries(of).map(([label, value]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)
