import type { ReactNode } from "react"
import css from "./field.module.css"

export interface FieldProps {
  label?: ReactNode
  /** One control: an input, a text area or a select. */
  children?: ReactNode
  /** Shown while there is no error. */
  hint?: ReactNode
  error?: ReactNode
}

/**
 * One label element: a tap on its text goes to the control. Several inputs or buttons stand beside a plain heading
 * instead, or that tap presses the first of them.
 */
export function Field({ label, children, hint, error }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children
    <label className={css.field} data-invalid={error ? "" : undefined}>
      {label && <span className={css.label}>{label}</span>}
      {children}
      {error ? (
        <span className={css.error} role="alert">
          {error}
        </span>
      ) : (
        hint && <span className={css.hint}>{hint}</span>
      )}
    </label>
  )
}
