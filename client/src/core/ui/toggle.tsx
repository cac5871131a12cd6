import { useRowTitle } from "./row.tsx"
import css from "./toggle.module.css"

export interface ToggleProps {
  checked: boolean
  onChange: (next: boolean) => void
  disabled?: boolean
  /** What it switches, where no row's title tells. */
  label?: string
}

export function Toggle({ checked, onChange, disabled = false, label }: ToggleProps) {
  const rowTitle = useRowTitle()
  return (
    <button
      type="button"
      role="switch"
      aria-checked={Boolean(checked)}
      aria-label={label}
      aria-labelledby={label ? undefined : rowTitle}
      disabled={disabled}
      className={css.track}
      onClick={(event) => {
        event.stopPropagation()
        onChange(!checked)
      }}
    />
  )
}
