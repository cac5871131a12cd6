import type { ReactNode } from "react"
import { cls } from "@/core/ui/cls.ts"
import css from "./facts.module.css"

interface Fact {
  label: string
  value: ReactNode
  look?: "amber"
}

/** Names and what they stand for, a line each. */
export function Facts({ of, className }: { of: Fact[]; className?: string }) {
  return (
    <dl className={cls(css.facts, className)}>
      {of.map(({ label, value, look }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd className={look && css[look]}>{value}</dd>
        </div>
      ))}
    </dl>
  )
}
