import type { ReactNode } from "react"
import { cls } from "@/core/ui/cls.ts"
import css from "./facts.module.css"

interface Fact {
  label: string
  value: ReactNode
  look?: "amber" | "total"
}

interface Props {
  /** Lines, or values by their names; what has no value is left out. */
  of: Fact[] | Record<string, ReactNode>
  /** In a box with a background of its own. */
  boxed?: boolean
  className?: string
}

/** Names with their values, one pair a line. */
export function Facts({ of, boxed, className }: Props) {
  const lines: Fact[] = Array.isArray(of) ? of : Object.entries(of).map(([label, value]) => ({ label, value }))
  return (
    <dl className={cls(css.facts, boxed && css.boxed, className)}>
      {lines
        .filter(({ value }) => value || value === 0)
        .map(({ label, value, look }) => (
          <div key={label} className={look && css[look]}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
    </dl>
  )
}
