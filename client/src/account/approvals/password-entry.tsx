/*
 * A password field in a form of its own that keeps no state: the caller holds the value, gets each
 * change and decides what submitting does.
 */
import { inPage } from "@/core/ui/in-page.ts"
import { Field } from "@/core/ui/kit.ts"

interface Props {
  placeholder: string
  value: string
  error?: string
  onChange: (password: string) => void
  onSubmit: () => void
}

/** The account's password, asked for once more. */
export function PasswordEntry({ placeholder, value, error, onChange, onSubmit }: Props) {
  // There is no button in here: a browser submits a form on Enter without one as long as it has
  // just a single such field.
  return (
    <form onSubmit={inPage(onSubmit)}>
      <Field error={error}>
        <input
          className="input"
          type="password"
          autoComplete="current-password"
          placeholder={placeholder}
          aria-label={placeholder}
          value={value}
          onChange={({ target }) => onChange(target.value)}
          // biome-ignore lint/a11y/noAutofocus: the dialog asks for nothing else
          autoFocus
        />
      </Field>
    </form>
  )
}
