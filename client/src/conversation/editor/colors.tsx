/*
 * Draws a fixed palette as a row of toggle buttons. It keeps no choice of its own: the parent
 * passes the current colour in and gets the pressed one back.
 */
import css from "./photo-editor.module.css"

const EDITOR_COLORS = [
  { color: "#ffffff", name: "Белый" },
  { color: "#000000", name: "Чёрный" },
  { color: "#ff3b30", name: "Красный" },
  { color: "#ff9500", name: "Оранжевый" },
  { color: "#ffcc00", name: "Жёлтый" },
  { color: "#34c759", name: "Зелёный" },
  { color: "#0a84ff", name: "Синий" },
  { color: "#af52de", name: "Фиолетовый" },
]

/**
 * The value is compared as an exact string, so "#FFFFFF" would mark no button although white is in
 * the palette.
 */
interface Props {
  /** Null marks none. */
  value: string | null
  onChange: (color: string) => void
}

export function Colors({ value, onChange }: Props) {
  return (
    <fieldset className={css.colors} aria-label="Цвет">
      {EDITOR_COLORS.map(({ color, name }) => (
        <button
          key={color}
          type="button"
          title={name}
          aria-label={name}
          aria-pressed={color === value}
          style={{ backgroundColor: color }}
          onClick={() => onChange(color)}
        />
      ))}
    </fieldset>
  )
}
