/*
 * A controlled input that strips whitespace and cuts the text to 33 characters before the parent
 * sees it, so pasted names arrive without gaps.
 */
import { VERBATIM } from "@/core/ui/verbatim.ts"

interface Props {
  label: string
  placeholder: string
  value: string
  onChange: (typed: string) => void
}

/** For somebody's @name. */
export const NameField = ({ label, placeholder, value, onChange }: Props) => (
  <input
    className="input"
    aria-label={label}
    placeholder={placeholder}
    {...VERBATIM}
    value={value}
    onChange={(event) => onChange(event.target.value.replace(/\s/g, "").slice(0, 33))}
  />
)
