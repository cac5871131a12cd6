import type { ReactNode } from "react"
import { Field } from "@/core/ui/kit.ts"
import { COIN, cutSum, typedSum } from "./shared/money.ts"
import css from "./wallet.module.css"

interface Props {
  label: string
  value: string
  onChange: (text: string) => void
  unit?: string
  /** Decimals that can be paid. */
  digits?: number
  hint?: ReactNode
  error?: ReactNode
  autoFocus?: boolean
}

/** A sum is typed here; it keeps nothing that can't be paid. */
export function SumField({ label, value, onChange, unit = COIN, digits = 6, hint, error, autoFocus }: Props) {
  return (
    <Field label={label} hint={hint} error={error}>
      <span className={`input ${css.sum}`}>
        <input
          inputMode="decimal"
          autoComplete="off"
          placeholder="0"
          // biome-ignore lint/a11y/noAutofocus: where the sheet was opened to type here
          autoFocus={autoFocus}
          value={value}
          onChange={(event) => onChange(typedSum(event.target.value, digits))}
        />
        <span>{unit}</span>
      </span>
    </Field>
  )
}

const SHARES = { "25%": 0.25, "50%": 0.5, Всё: 1 }

interface ShareProps {
  shares: (keyof typeof SHARES)[]
  /** Unknown as long as it isn't loaded. */
  of: number | undefined
  digits: number
  onPick: (text: string) => void
}

/** Parts of what there is, never more than that. */
export function ShareButtons({ shares, of, digits, onPick }: ShareProps) {
  return (
    <div className={css.shares}>
      {shares.map((name) => (
        <button
          key={name}
          type="button"
          className="btn ghost sm"
          disabled={of === undefined}
          // As it is typed: a very small sum would else read "1e-6".
          onClick={() =>
            onPick(
              cutSum((of ?? 0) * SHARES[name], digits)
                .toFixed(digits)
                .replace(/\.?0+$/, ""),
            )
          }
        >
          {name}
        </button>
      ))}
    </div>
  )
}
