/*
 * Edits a group's name, description and photo in one form and sends them together. The text lives
 * in a draft kept per group, the photo only in this component's state. Saving checks the name,
 * sends the change, drops the draft and closes, in that order, so a failure at any step skips the
 * rest.
 */
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Sheet, useToast } from "@/core/ui/kit.ts"
import { ChatPhoto, type PhotoChange } from "../chat-photo.tsx"
import { useChangeGroup } from "./change-group.ts"
import css from "./info.module.css"

export function GroupProfileSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const [typed, type, drop] = useFormDraft<{ name: string; about: string }>(`group_${chat.id}`, true)
  // A field not yet typed in shows the group's present value. One that has been emptied is ""
  // rather than undefined, so the old value doesn't jump back in.
  const { name = chat.name, about = chat.about ?? "" } = typed
  const [photo, setPhoto] = useState<PhotoChange>(null)
  const toast = useToast()
  const change = useChangeGroup(chat)
  const isMounted = useMounted()
  const [save, saving] = useAction(async () => {
    const text = { name: name.trim(), about: about.trim() }
    // Checked after trimming, so a name of spaces is refused too, before any request.
    if (!text.name) throw new Error("Введите название")
    // A new photo has to be awaited and goes as form data with the text. Otherwise plain fields
    // do: `photo` is then "remove", which adds the flag, or null, which spreads to nothing and
    // leaves the photo alone.
    if (photo && photo !== "remove") {
      const formData = new FormData()
      for (const [key, value] of Object.entries({ ...text, avatar: await photo })) formData.set(key, value)
      await change("", { method: "PATCH", formData })
    } else await change("", { method: "PATCH", body: { ...text, ...(photo && { remove_avatar: true }) } })
    drop(typed)
    toast("Сохранено", "success")
    // Opened again meanwhile, it may hold something new.
    if (isMounted()) onClose()
  })
  return (
    <Sheet open title="Название и фото" onClose={onClose}>
      <form
        className={css.profile}
        // What is changed after the press would be lost with "Сохранено".
        inert={saving}
        onSubmit={inPage(() => void save())}
      >
        <ChatPhoto
          chat={{ ...chat, name: name || chat.name }}
          title="Сменить фото"
          change={photo}
          onChange={setPhoto}
        />
        <Field label="Название">
          <input
            className="input"
            maxLength={64}
            value={name}
            onChange={({ target }) => type({ name: target.value })}
          />
        </Field>
        <Field label="Описание">
          <textarea
            className="input"
            rows={3}
            maxLength={500}
            placeholder="О чём группа"
            value={about}
            onChange={({ target }) => type({ about: target.value })}
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={saving}>
          {saving ? "…" : "Сохранить"}
        </button>
      </form>
    </Sheet>
  )
}
