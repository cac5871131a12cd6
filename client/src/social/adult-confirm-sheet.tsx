/*
 * Asks the person to confirm being 18 and reports it to the server with a single POST. The answer
 * goes out through onDone, while both the lower button and closing the sheet end in onClose
 * without any request.
 */
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Sheet, Spinner } from "@/core/ui/kit.ts"
import css from "./adult-confirm-sheet.module.css"

/** Asked once an account, before the first channel for adults. */
export function AdultConfirmSheet({ onDone, onClose }: { onDone: () => void; onClose: () => void }) {
  const [error, setError] = useState("")
  const [confirm, busy] = useAction(async () => {
    // A new try starts without the message of the failed one. When the POST throws, onDone isn't
    // reached, so the sheet stays open for another try.
    setError("")
    await api("/api/profile/adult-confirm", { method: "POST" })
    onDone()
  }, setError)
  return (
    <Sheet open title="Канал 18+" onClose={onClose}>
      <div className={css.body}>
        <p>Этот канал только для совершеннолетних. Подтвердите, что вам есть 18 лет — спросим один раз.</p>
        {error && <p className="error">{error}</p>}
        <button type="button" className="btn primary block" disabled={busy} onClick={() => void confirm()}>
          {busy ? <Spinner size={18} /> : "Мне есть 18 лет"}
        </button>
        <button type="button" className="btn ghost block" onClick={onClose}>
          Мне нет 18
        </button>
      </div>
    </Sheet>
  )
}
