import type { ReactNode } from "react"
import { Facts as Lines } from "./shared/facts.tsx"
import css from "./wallet.module.css"

interface Props {
  /** Values by their names; what has no value is left out. */
  rows: Record<string, string | undefined>
  children?: ReactNode
}

/** What is about to happen, line by line. */
export function Facts({ rows, children }: Props) {
  const shown = Object.entries(rows).filter(([, value]) => value)
  return (
    <div className={css.facts}>
      <Lines of={shown.map(([label, value]) => ({ label, value }))} />
      {children}
    </div>
  )
}
