import type { ReactNode } from "react"
import css from "./segments.module.css"

export interface SegmentsProps<K extends string | number> {
  /** What is chosen here. */
  label: string
  choices: readonly { readonly key: K; readonly label: ReactNode; readonly disabled?: boolean }[]
  /** One that is not among the choices marks none. */
  value: K | undefined
  onChange: (key: K) => void
  disabled?: boolean
}

/** A few short choices beside each other, one of them marked. */
export function Segments<K extends string | number>({ label, choices, value, onChange, disabled }: SegmentsProps<K>) {
  return (
    <fieldset className={css.segments} aria-label={label} disabled={disabled}>
      {choices.map((choice) => (
        <button
          key={choice.key}
          type="button"
          aria-pressed={choice.key === value}
          disabled={choice.disabled}
          onClick={() => onChange(choice.key)}
        >
          {choice.label}
        </button>
      ))}
    </fieldset>
  )
}
