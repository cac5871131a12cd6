import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { Avatar, Field, Icon, Sheet, useToast } from "@/core/ui/kit.ts"
import { PhotoPicker } from "../photo-picker.tsx"
import { useChangeGroup } from "./change-group.ts"
import css from "./info.module.css"

export function GroupProfileSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const [name, setName] = useState(chat.name)
  const [about, setAbout] = useState(chat.about ?? "")
  const [photo, setPhoto] = useState<File | null>(null)
  const [noPhoto, setNoPhoto] = useState(false)
  const toast = useToast()
  const change = useChangeGroup(chat)
  const isMounted = useMounted()
  const [save, saving] = useAction(async () => {
    const text = { name: name.trim(), about: about.trim() }
    if (!text.name) throw new Error("Введите название")
    const formData = new FormData()
    for (const [key, value] of Object.entries(text)) formData.set(key, value)
    if (photo) formData.set("avatar", photo)
    const body = { ...text, ...(noPhoto && { remove_avatar: true }) }
    await change("", { method: "PATCH", ...(photo ? { formData } : { body }) })
    toast("Сохранено", "success")
    // Opened again meanwhile, it may hold something new.
    if (isMounted()) onClose()
  })
  const hasPhoto = Boolean(chat.avatar)
  return (
    <Sheet open title="Название и фото" onClose={onClose}>
      <form
        className={css.profile}
        // What is changed after the press would be lost with "Сохранено".
        inert={saving}
        onSubmit={(event) => {
          event.preventDefault()
          void save()
        }}
      >
        <div className={css.photo}>
          <PhotoPicker
            title="Сменить фото"
            photo={photo}
            onPick={(picked) => {
              setPhoto(picked)
              setNoPhoto(false)
            }}
            size={88}
            caption={
              <>
                <Icon name="camera" size={17} /> {hasPhoto || photo ? "Сменить фото" : "Добавить фото"}
              </>
            }
          >
            <Avatar user={{ display_name: name || chat.name, avatar: noPhoto ? null : chat.avatar }} size={88} />
          </PhotoPicker>
          {hasPhoto && !photo && (
            <button type="button" onClick={() => setNoPhoto(!noPhoto)}>
              {noPhoto ? "Не удалять фото" : "Удалить фото"}
            </button>
          )}
        </div>
        <Field label="Название">
          <input className="input" maxLength={64} value={name} onChange={({ target }) => setName(target.value)} />
        </Field>
        <Field label="Описание">
          <textarea
            className="input"
            rows={3}
            maxLength={500}
            placeholder="О чём группа"
            value={about}
            onChange={({ target }) => setAbout(target.value)}
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={saving}>
          {saving ? "…" : "Сохранить"}
        </button>
      </form>
    </Sheet>
  )
}
