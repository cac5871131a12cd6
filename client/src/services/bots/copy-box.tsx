import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import css from "./bots.module.css"

interface Props {
  label: string
  text: string
  /** A shorter form of the text, to be shown. */
  shown?: string
}

/** A line of code that a press copies. */
export function CopyBox({ label, text, shown = text }: Props) {
  const toast = useToast()
  return (
    <div className={css.copy}>
      <span>{label}</span>
      <button type="button" aria-label={`Скопировать: ${label}`} onClick={() => void copyAndTell(toast, text)}>
        <code>{shown}</code>
        <Icon name="copy" size={18} />
      </button>
    </div>
  )
}

/** A number within a sentence. */
export function CopyId({ id }: { id: number }) {
  const toast = useToast()
  return (
    <button type="button" className={css.id} onClick={() => void copyAndTell(toast, String(id))}>
      {id}
    </button>
  )
}
