/*
 * Two controlled inputs for a channel's public link and its topic. Neither keeps state: the value
 * comes from the parent, and each change goes straight back through onChange.
 */
import type { ChannelCategory } from "@contract/channels.ts"
import type { ReactNode } from "react"
import { Field } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./channels.module.css"

interface NameProps {
  value: string
  disabled?: boolean
  hint: ReactNode
  onChange: (username: string) => void
}

export function UsernameField({ value, disabled, hint, onChange }: NameProps) {
  return (
    <Field label="Публичная ссылка" hint={hint}>
      <span className={css.name}>
        @
        <input
          className="input"
          value={value}
          disabled={disabled}
          placeholder="my_channel"
          {...VERBATIM}
          onChange={(event) => onChange(event.target.value.replace(/^@/, "").toLowerCase())}
        />
      </span>
    </Field>
  )
}

interface CategoryProps {
  value: string
  categories: ChannelCategory[]
  hint?: string
  onChange: (key: string) => void
}

/**
 * An option's key is what onChange gets; the label is only shown.
 */
export function CategoryField({ value, categories, hint, onChange }: CategoryProps) {
  return (
    <Field label="Тематика" hint={hint}>
      <select className="input" value={value} onChange={(event) => onChange(event.target.value)}>
        {categories.map(([key, label]) => (
          <option key={key} value={key}>
            {label}
          </option>
        ))}
      </select>
    </Field>
  )
}
