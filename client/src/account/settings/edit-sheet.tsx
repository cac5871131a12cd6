/*
 * A sheet with a form and one save button, shared by settings that edit a value. The caller
 * supplies the fields, the check and the save; this closes the sheet once the save succeeds.
 */
import type { ReactNode } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Sheet } from "@/core/ui/kit.ts"
import css from "./edit-sheet.module.css"

interface Props {
  title: string
  /** There is nothing to save, or nothing that could be. */
  blocked: boolean
  /** The sheet stays open when it fails. */
  onSave: () => Promise<unknown>
  onClose: () => void
  children: ReactNode
}

export function EditSheet({ title, blocked, onSave, onClose, children }: Props) {
  const isMounted = useMounted()
  // A rejected save skips the closing. If the person has closed the sheet meanwhile, calling
  // onClose could shut another one opened since.
  const [save, busy] = useAction(async () => {
    await onSave()
    if (isMounted()) onClose()
  })
  return (
    <Sheet open onClose={onClose} title={title}>
      <form className={css.form} onSubmit={inPage(() => !blocked && void save())}>
        {children}
        <button type="submit" className="btn primary block" disabled={blocked || busy}>
          {busy ? "…" : "Сохранить"}
        </button>
      </form>
    </Sheet>
  )
}
