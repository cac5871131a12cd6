import { IconBtn } from "./icon.tsx"
import css from "./search-field.module.css"
import { VERBATIM } from "./verbatim.ts"

interface Props {
  text: string
  onChange: (text: string) => void
  placeholder: string
  autoFocus?: boolean
  clearTitle?: string
}

/** For names, which no keyboard may correct. */
export function SearchField({ text, onChange, placeholder, autoFocus, clearTitle = "Очистить" }: Props) {
  return (
    <div className={css.field}>
      <input
        className="input"
        inputMode="search"
        enterKeyHint="search"
        value={text}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || !text || event.nativeEvent.isComposing) return
          // What lies around it closes with the next press.
          event.preventDefault()
          onChange("")
        }}
        placeholder={placeholder}
        aria-label="Поиск"
        {...VERBATIM}
        // biome-ignore lint/a11y/noAutofocus: where it is set, there is nothing else to begin with
        autoFocus={autoFocus}
      />
      {text && <IconBtn name="close" size={18} title={clearTitle} className={css.clear} onClick={() => onChange("")} />}
    </div>
  )
}
