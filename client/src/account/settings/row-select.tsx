import { useRowTitle } from "@/core/ui/row.tsx"
import css from "./row-select.module.css"

interface Props<T extends string | number> {
  value: T
  options: readonly (readonly [value: T, label: string])[]
  onChange: (value: T) => void
}

/** A compact choice at the right of a row, named by its title. */
export function RowSelect<T extends string | number>({ value, options, onChange }: Props<T>) {
  return (
    <select
      className={`input ${css.select}`}
      aria-labelledby={useRowTitle()}
      value={value}
      onChange={({ target }) => onChange(options[target.selectedIndex]![0])}
    >
      {options.map(([one, label]) => (
        <option key={one} value={one}>
          {label}
        </option>
      ))}
    </select>
  )
}
