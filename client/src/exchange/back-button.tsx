import { Icon } from "@/core/ui/kit.ts"
import css from "./back-button.module.css"

/** The way back from what took the place of a list. */
export function BackButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button type="button" className={`btn ghost sm ${css.back}`} onClick={onClick} data-way-back>
      <Icon name="back" size={16} />
      {label}
    </button>
  )
}
