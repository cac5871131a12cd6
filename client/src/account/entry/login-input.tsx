import { VERBATIM } from "@/core/ui/verbatim.ts"

interface Props {
  value: string
  onChange: (login: string) => void
}

/** The same name on both tabs: what is typed on one stands on the other. */
export function LoginInput({ value, onChange }: Props) {
  return (
    <input
      className="input"
      value={value}
      required
      {...VERBATIM}
      autoComplete="username"
      onChange={(event) => onChange(event.target.value)}
    />
  )
}
