/*
 * Shows the rating from `passwordStrength` as bars, a label and a tip, and nothing for an empty
 * password. Bars light up to and including the score, so score 0 still lights one.
 */
import { passwordStrength, STRENGTH_LABELS } from "./password-strength.ts"
import css from "./password-strength-meter.module.css"

export function PasswordStrengthMeter({ value }: { value: string }) {
  const strength = passwordStrength(value)
  if (!strength) return null
  const { score, tip } = strength
  return (
    <div className={css.meter} data-score={score} aria-live="polite">
      <div className={css.bars}>
        {STRENGTH_LABELS.map((label, i) => (
          <i key={label} data-on={i <= score || undefined} />
        ))}
      </div>
      <p>
        <b>{STRENGTH_LABELS[score]}</b> · {tip}
      </p>
    </div>
  )
}
