import { useRowTitle } from "@/core/ui/row.tsx"
import css from "./row-select.module.css"

interface Props<T extends string | number> {
  value: T
  options: readonly (readonly [value: T, label: string])[]
  onChange: (value: T) => void
  /** Needed where the row doesn't name it: anywhere but at its right. */
  label?: string
}

/** A compact choice in a row. */
export function RowSelect<T extends string | number>({ value, options, onChange, label }: Props<T>) {
  return (
    <select
      className={`input ${css.select}`}
      aria-label={label}
      aria-labelledby={useRowTitle()}
      value={value}
      onChange={({ target }) => onChange(options[target.selectedIndex]![0])}
    >
      {options.map(([choice, label]) => (
        <option key={choice} value={choice}>
          {label}
        </option>
      ))}
    </select>
  )
}
