/*
 * Wraps the country, city and gender fields into a form that can be saved, with or without a sheet
 * around it. GeoFields keeps the draft, checks it and hands it to onSave; GeoSheet adds the frame.
 * Closing after a save is left to the owner.
 */
import type { ProfileGeo } from "@contract/profile.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Sheet, Spinner } from "@/core/ui/kit.ts"
import { GeoForm, validateGeo } from "./geo-form.tsx"
import css from "./profile.module.css"

interface Props {
  title: string
  start: ProfileGeo
  onClose: () => void
  /** A failure is told in the sheet. */
  onSave: (geo: ProfileGeo) => Promise<unknown>
}

export function GeoSheet({ title, onClose, ...rest }: Props) {
  return (
    <Sheet open tall title={title} onClose={onClose}>
      <GeoFields {...rest} />
    </Sheet>
  )
}

/** Starts from `start` once: an answer that comes later must not undo what is typed. */
export function GeoFields({ start, onSave }: Pick<Props, "start" | "onSave">) {
  const [geo, setGeo] = useState(start)
  const [error, setError] = useState("")
  const [save, busy] = useAction(async () => {
    const wrong = validateGeo(geo)
    // Thrown, so that a missing country reaches setError the same way as a failed save.
    if (wrong) throw new Error(wrong)
    // Takes away the message of the last attempt before the new one starts.
    setError("")
    // The city is trimmed in what is sent, while the draft stays as typed.
    await onSave({ ...geo, city: geo.city.trim() })
  }, setError)
  const submit = inPage(() => void save())
  return (
    <form className={css.form} onSubmit={submit}>
      <GeoForm value={geo} onChange={setGeo} />
      {error && <p className="error">{error}</p>}
      <button type="submit" className="btn primary block" disabled={busy}>
        {busy ? <Spinner size={18} /> : "Сохранить"}
      </button>
    </form>
  )
}
