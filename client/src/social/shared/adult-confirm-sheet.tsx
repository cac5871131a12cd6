/*
 * Asks the person to confirm being 18, records the answer on the server and then calls `onDone`.
 * The refusing button and the sheet's own closing both lead to `onClose`.
 */
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Sheet, Spinner } from "@/core/ui/kit.ts"
import css from "./adult-confirm-sheet.module.css"

interface Props {
  title: string
  text: string
  /** Label of the way back. */
  refuse: string
  /**
   * Runs only after the server has accepted the answer. The owner closes the sheet, as nothing
   * here does it.
   */
  onDone: () => void
  onClose: () => void
}

/** Asked once an account, before the first thing that is for adults. */
export function AdultConfirmSheet({ title, text, refuse, onDone, onClose }: Props) {
  const [error, setError] = useState("")
  // Clears the old error first, so that it isn't seen during a new try; a failure goes to
  // `setError` and is shown above the buttons.
  const [confirm, busy] = useAction(async () => {
    setError("")
    await api("/api/profile/adult-confirm", { method: "POST" })
    onDone()
  }, setError)
  return (
    <Sheet open title={title} onClose={onClose}>
      <div className={css.body}>
        <p>{text}</p>
        {error && <p className="error">{error}</p>}
        <button type="button" className="btn primary block" disabled={busy} onClick={() => void confirm()}>
          {busy ? <Spinner size={18} /> : "Мне есть 18 лет"}
        </button>
        <button type="button" className="btn ghost block" disabled={busy} onClick={onClose}>
          {refuse}
        </button>
      </div>
    </Sheet>
  )
}
