/*
 * A sheet with a form that adds a contact by username, with an optional name of the user's own for
 * them. Submitting posts both fields, then shows a toast and calls `onAdded`. Closing the sheet
 * and refreshing the list are left to the parent.
 */
import { useState } from "react"
import { plainName } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./contacts-list.module.css"

interface Props {
  open: boolean
  onClose: () => void
  onAdded: () => void
}

export function AddContactSheet({ open, onClose, onAdded }: Props) {
  return (
    <Sheet open={open} onClose={onClose} title="Новый контакт">
      <ContactForm onAdded={onAdded} />
    </Sheet>
  )
}

/**
 * The typed text lives in the form and not in the sheet's component, so it lasts as long as the
 * form stays mounted.
 */
function ContactForm({ onAdded }: Pick<Props, "onAdded">) {
  const toast = useToast()
  const [name, setName] = useState("")
  const [alias, setAlias] = useState("")
  const [add, busy] = useAction(async () => {
    // An alias of spaces alone trims to an empty string and becomes undefined, so it counts as not
    // given; " Мама " goes out as "Мама".
    const body = { username: plainName(name), alias: alias.trim() || undefined }
    await api("/api/contacts", { method: "POST", body })
    toast("Контакт добавлен", "success")
    // Comes after the awaited request: if that rejects, the parent isn't told and the form keeps
    // its text.
    onAdded()
  })
  const submit = inPage(() => void add())

  return (
    <form onSubmit={submit}>
      <Field label="@имя пользователя">
        <input
          className="input"
          value={name}
          onChange={(event) => setName(event.target.value)}
          placeholder="@username"
          {...VERBATIM}
          // biome-ignore lint/a11y/noAutofocus: the sheet was opened to type here
          autoFocus
          required
        />
      </Field>
      <Field label="Как записать (необязательно)" hint="Видно только вам">
        <input
          className="input"
          value={alias}
          onChange={(event) => setAlias(event.target.value)}
          placeholder="Мама, Саша с работы…"
          maxLength={64}
          autoComplete="off"
        />
      </Field>
      <button type="submit" className={`btn primary block ${css.submit}`} disabled={busy}>
        {busy ? <Spinner size={18} /> : "Добавить"}
      </button>
    </form>
  )
}
