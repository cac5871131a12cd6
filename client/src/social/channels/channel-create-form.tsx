/*
 * Creates a channel from what is typed in and hands it to onCreated. The channel is made first,
 * with a JSON body, and the photo follows in a request of its own, because it needs the new
 * channel's id. After that the drafts are emptied, the channel is put into the app's chat list,
 * and the form reports it if it is still on screen. A failure while creating stops before all of
 * this, so the typed text stays for another try.
 */
import type { Chat, ChatReply } from "@contract/chat.ts"
import { useState } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { putChat } from "@/core/chats/chat-list.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { PhotoPicker, type PickedPhoto } from "../shared/photo-picker.tsx"
import { useCategories } from "./categories.ts"
import { CategoryField, UsernameField } from "./channel-fields.tsx"
import css from "./channels.module.css"

export const REVIEW_NOTE =
  "Перед публикацией модератор проверит владельца: попросит в чате «Модерация Vellomirk» фото паспорта и включить камеру. До проверки канал видите только вы."

/** What is typed outlives the form: opened again after a lost answer, it must not make a second channel. */
const once = oneEffect()

/**
 * Name, description and link are drafts kept under their own keys; photo, topic and the 18+ mark
 * are plain state and go when the form is unmounted.
 */
export function ChannelCreateForm({ onCreated }: { onCreated: (chat: Chat) => void }) {
  const categories = useCategories()
  const app = useAppStore()
  const toast = useToast()
  const isMounted = useMounted()
  const [photo, setPhoto] = useState<PickedPhoto | null>(null)
  const [name, setName] = useDraft("channel_name")
  const [about, setAbout] = useDraft("channel_about")
  const [username, setUsername] = useDraft("channel_username")
  const [category, setCategory] = useState("")
  const [adult, setAdult] = useState(false)

  /** The channel is there: a photo that doesn't arrive must not lead to a second one. */
  const withPhoto = async (chat: Chat, photo: File | null) => {
    // Without a photo the created chat is already final, and no second request is made.
    if (!photo) return chat
    const formData = new FormData()
    formData.set("avatar", photo)
    try {
      // The reply to the PATCH replaces the chat from the creation, so what is listed and opened
      // is the state after the upload.
      return (await api<ChatReply>(`/api/channels/${chat.id}`, { method: "PATCH", formData })).chat
    } catch (error) {
      const { message } = error as Error
      // The error ends here instead of being thrown on: the channel exists by now, and the steps
      // after it, emptying the drafts and listing the channel, still have to run.
      toast(`Канал создан, но фото не загрузилось (${message}) — поставьте его в настройках канала`, "error", 6000)
      return chat
    }
  }
  const [create, busy] = useAction(async () => {
    // A picked photo may still be on its way to being a File. Waiting here, before the channel is
    // made, means that a photo that fails at this point leaves nothing created.
    const small = await photo
    // Blanks around the text are cut: " Коты " is sent as "Коты". An empty description becomes
    // undefined, an empty link or topic null. The adult key is present only when the mark is set.
    const body = {
      name: name.trim(),
      about: about.trim() || undefined,
      username: username.trim() || null,
      category: category || null,
      is_public: true,
      ...(adult && { adult }),
    }
    // The key for the request comes from once, which is given the body. It lives outside the
    // component, so closing and reopening the form doesn't start it afresh.
    const { chat } = await once(body, (idemKey) => api<ChatReply>("/api/channels", { method: "POST", body, idemKey }))
    // Told before the photo is sent, since the channel and its review don't depend on the upload.
    if (adult && !REVIEW_MODE) {
      toast("Канал создан и отправлен на проверку 18+ — модератор напишет вам в чате «Модерация Vellomirk»", "success")
    }
    const made = await withPhoto(chat, small)
    // Emptied only now that the channel exists. Done before the POST, a failed request would cost
    // the person everything typed.
    for (const empty of [setName, setAbout, setUsername]) empty("")
    // The list is updated even when the form is gone by now; only the call to onCreated depends on
    // its still being mounted.
    app.getState().setChats((chats) => putChat(chats, made))
    // Whoever has gone on to another chat must not write into this one.
    if (isMounted()) onCreated(made)
  })

  return (
    <form className={css.form} inert={busy} onSubmit={inPage(() => void create())}>
      <p className="hint">
        Канал — это лента постов для подписчиков, как в Telegram. Пишут только администраторы, у каждого поста видно
        число просмотров. Можно проводить опросы и трансляции.
      </p>
      <div className={css.photo}>
        <PhotoPicker title="Фото канала" photo={photo} onPick={setPhoto} />
        <span className="hint">{photo ? "Сменить фото" : "Фото канала — по желанию"}</span>
      </div>
      <Field label="Название">
        <input
          className="input"
          maxLength={64}
          value={name}
          onChange={(event) => setName(event.target.value)}
          placeholder="Например, Крипто-новости"
          // biome-ignore lint/a11y/noAutofocus: a channel begins with its name
          autoFocus
        />
      </Field>
      <Field label="Описание (необязательно)">
        <textarea
          className="input"
          rows={2}
          maxLength={500}
          value={about}
          onChange={(event) => setAbout(event.target.value)}
        />
      </Field>
      <UsernameField
        value={username}
        hint="Оставьте пустым — канал будет закрытым, вход по пригласительной ссылке"
        onChange={setUsername}
      />
      <CategoryField value={category} categories={categories} onChange={setCategory} />
      <div className="list">
        <Row
          title="Канал 18+"
          sub="Только для совершеннолетних: подписчики подтверждают, что им есть 18"
          right={<Toggle checked={adult} onChange={setAdult} />}
        />
      </div>
      {adult && <p className="notice">{REVIEW_NOTE}</p>}
      <button type="submit" className="btn primary block" disabled={busy || !name.trim()}>
        {busy ? "Создаём…" : "Создать канал"}
      </button>
    </form>
  )
}
