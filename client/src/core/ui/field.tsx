import { type ReactNode, useEffect, useId, useRef } from "react"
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
  const id = useId()
  const field = useRef<HTMLLabelElement>(null)

  // A screen reader would else read the hint, and the buttons beside the control, as part of its name.
  useEffect(() => {
    const control = field.current?.control
    if (label) control?.setAttribute("aria-labelledby", `${id}label`)
    if (error || hint) control?.setAttribute("aria-describedby", `${id}hint`)
    else control?.removeAttribute("aria-describedby")
  })

  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children
    <label ref={field} className={css.field} data-invalid={error ? "" : undefined}>
      {label && (
        <span id={`${id}label`} className={css.label}>
          {label}
        </span>
      )}
      {children}
      {error ? (
        <span id={`${id}hint`} className={css.error} role="alert">
          {error}
        </span>
      ) : (
        hint && (
          <span id={`${id}hint`} className={css.hint}>
            {hint}
          </span>
        )
      )}
    </label>
  )
}
