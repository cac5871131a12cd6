import type { ComponentProps, ReactNode } from "react"
import { Field } from "@/core/ui/kit.ts"
import { COIN, typedSum } from "./money.ts"
import { retype } from "./retype.ts"
import css from "./sum-field.module.css"

interface InputProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: string
  onChange: (text: string) => void
  /** Decimals that can be paid. */
  digits?: number
}

/** A sum is typed here; it keeps nothing that can't be paid. */
export const SumInput = ({ digits = 6, onChange, ...rest }: InputProps) => (
  <input
    className="input"
    inputMode="decimal"
    autoComplete="off"
    onChange={({ target }) => onChange(retype(target, (text) => typedSum(text, digits)))}
    {...rest}
  />
)

interface FieldProps extends InputProps {
  label?: string
  unit?: string
  hint?: ReactNode
  error?: ReactNode
}

/** A field for a sum in large figures, with its unit. */
export const SumField = ({ label, hint, error, unit = COIN, ...rest }: FieldProps) => (
  <Field label={label} hint={hint} error={error}>
    <span className={`input ${css.sum}`}>
      <SumInput className={undefined} placeholder="0" {...rest} />
      <span>{unit}</span>
    </span>
  </Field>
)
