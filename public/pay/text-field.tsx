/** @jsxImportSource hono/jsx/dom */
import { change } from "./order.ts"
import { keepText, texts } from "./texts.ts"

interface Props {
  of: keyof typeof texts
  label?: string
  placeholder: string
  max: number
  numeric?: boolean
  rows?: number
}

export function TextField({ of, label, placeholder, max, numeric, rows }: Props) {
  // Both the textarea and the input take these attributes, and a missing label leaves the
  // placeholder as the name that screen readers speak.
  const more = {
    id: of,
    class: "input",
    placeholder,
    "aria-label": label ?? placeholder,
    maxlength: max,
    value: texts[of],
    // The text is stored before change() runs, so whatever reads texts[of] from then on, as value
    // above does, gets the new one.
    onInput({ target }: Event) {
      keepText(of, (target as HTMLInputElement).value)
      change()
    },
  }
  return (
    <label htmlFor={of}>
      {label}
      {rows ? (
        <textarea rows={rows} {...more} />
      ) : (
        <input
          autocomplete={numeric ? "one-time-code" : undefined}
          inputmode={numeric ? "numeric" : undefined}
          {...more}
        />
      )}
    </label>
  )
}
