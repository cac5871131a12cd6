/*
 * Edits a channel's settings in one form and sends only what differs from the values the form
 * opened with. The displayed values are a snapshot of the channel overlaid with the typed draft,
 * while the chosen photo is kept apart in component state. Saving turns both into one PATCH,
 * passes the reply to the app store, drops the draft and then closes the view. Resetting the
 * invite link is a separate request that leaves unsaved edits in place. The owner's role opens
 * further fields, and the paid section also needs a channel that was already adult when the form
 * opened.
 */
import type { Chat, ChatReply } from "@contract/chat.ts"
import { useState } from "react"
import { REVIEW_MODE, SITE_ORIGIN } from "@/core/base/config.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Toggle, useToast } from "@/core/ui/kit.ts"
import { ChatPhoto, type PhotoChange } from "../chat-photo.tsx"
import { useCategories } from "./categories.ts"
import { REVIEW_NOTE } from "./channel-create-form.tsx"
import { CategoryField, UsernameField } from "./channel-fields.tsx"
import { type ChannelForm, changesSince, formOf } from "./channel-form.ts"
import css from "./channels.module.css"

/**
 * Drops every character except digits, dots and commas, so "12,5 USDT" becomes "12,5". It filters
 * characters without parsing a number, and the result can be an empty string, which the form
 * treats as "no price".
 */
const onlyPrice = (typed: string) => typed.replace(/[^\d.,]/g, "")

interface Props {
  chat: Chat
  onDone: () => void
}

export function ChannelSettingsView({ chat, onDone }: Props) {
  // Decides which controls are drawn or enabled here, and also goes into changesSince, so the role
  // affects both the view and what is sent.
  const isOwner = chat.my_role === "owner"
  const categories = useCategories()
  const toast = useToast()
  const app = useAppStore()
  const isMounted = useMounted()
  // The channel as it was on the first render. useState ignores its argument afterwards, so a
  // newer chat prop does not shift the base that edits are compared with.
  const [start] = useState(chat)
  // The draft is stored under the channel's id, so edits to one channel do not turn up in
  // another's form. It holds just the fields that were changed, not a whole form.
  const [typed, change, drop] = useFormDraft<ChannelForm>(`channel_${chat.id}`, true)
  // Typed fields win over the snapshot: with a start name of "A" and a draft of { name: "B" }, the
  // form shows "B" and takes the rest from start.
  const form = { ...formOf(start), ...typed }
  // Null leaves the photo as it is, "remove" asks for its deletion, and anything else is a newly
  // picked photo.
  const [photo, setPhoto] = useState<PhotoChange>(null)
  const path = `/api/channels/${chat.id}`

  // The order matters: the request has to succeed before the draft is dropped and success is
  // announced. If an awaited step throws, the lines after it do not run, so the typed values stay
  // in the draft for another try.
  const [save, saving] = useAction(async () => {
    const formData = new FormData()
    // Both the snapshot and the current chat go in, since the channel may have changed while the
    // form was open. Each pair becomes one form field, and set replaces an earlier value of the
    // same name.
    for (const [name, value] of changesSince(start, chat, form, isOwner)) formData.set(name, value)
    // Removal travels as a flag and a new photo as a file field, never both. With null neither is
    // added, and the request says nothing about the photo.
    if (photo === "remove") formData.set("remove_avatar", "true")
    else if (photo) formData.set("avatar", await photo)
    // The reply goes through the store so that other views can learn of the change, and waiting
    // for it keeps the success steps behind the server's answer.
    await app.getState().showAnswer(api<ChatReply>(path, { method: "PATCH", formData }))
    drop(typed)
    toast("Сохранено", "success")
    // The view may have been closed during the request. Calling onDone then could close whatever
    // the person has opened since.
    if (isMounted()) onDone()
  })
  // Works apart from save: it takes no form values and leaves the draft alone, so a link can be
  // reset in the middle of editing.
  const [resetLink, resetting] = useAction(async () => {
    await app.getState().showAnswer(api<ChatReply>(`${path}/invite/reset`, { method: "POST" }))
    toast("Новая ссылка создана — старая больше не работает", "success")
    // With something changed here, closing would lose it.
    const isUntouched = !photo && JSON.stringify(form) === JSON.stringify(formOf(start))
    // The comparison is by value, so a field typed over and then restored counts as untouched. Key
    // order agrees on both sides because the draft is spread over formOf(start), which keeps the
    // position of existing keys.
    if (isUntouched && isMounted()) onDone()
  })

  // Builds a row for one on/off field and writes its new state into the draft under the same name.
  // Boolean() would accept a text field too, so callers must pass the name of a flag.
  const toggle = (name: keyof ChannelForm, title: string, sub: string, disabled = false) => (
    <Row
      title={title}
      sub={sub}
      right={<Toggle checked={Boolean(form[name])} disabled={disabled} onChange={(on) => change({ [name]: on })} />}
    />
  )
  // A price of nothing but spaces counts as none. The switch for closing the channel is disabled
  // until there is a price.
  const hasPrice = form.sub_price.trim() !== ""
  return (
    <form
      className={css.form}
      // What is changed after the press would be lost with "Сохранено".
      inert={saving}
      onSubmit={inPage(() => void save())}
    >
      <ChatPhoto chat={chat} title="Фото канала" change={photo} onChange={setPhoto} />
      <Field label="Название">
        <input
          className="input"
          maxLength={64}
          value={form.name}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Field>
      <Field label="Описание" hint="Видно в профиле канала и в глобальном поиске">
        <textarea
          className="input"
          rows={3}
          maxLength={500}
          value={form.about}
          onChange={(event) => change({ about: event.target.value })}
        />
      </Field>
      <UsernameField
        value={form.username}
        disabled={!isOwner}
        hint={
          isOwner
            ? `${new URL(SITE_ORIGIN).host}/c/имя — латиница, цифры, _ (5–32). Пусто — канал закрытый, вход по пригласительной ссылке`
            : "Меняет только владелец"
        }
        onChange={(username) => change({ username })}
      />
      <CategoryField
        value={form.category}
        categories={categories}
        hint="Нужна для подбора рекламы и каталога каналов"
        onChange={(category) => change({ category })}
      />
      <div className="list">
        {!form.username.trim() &&
          toggle(
            "is_public",
            "Виден в поиске",
            "Закрытый канал без ссылки можно найти в глобальном поиске, если включено",
          )}
        {toggle(
          "ads_enabled",
          "Реклама в канале",
          chat.adult
            ? "Реклама 18+ в конце ленты; обычная реклама сюда не попадает. 70% цены каждого просмотра — вам"
            : "Рекламный пост в конце ленты; 70% цены каждого просмотра — вам в USDT VLM",
        )}
        {toggle("signatures", "Подписи авторов", "Показывать имя администратора под постом")}
        {toggle("comments", "Комментарии", "Подписчики обсуждают каждый пост под ним; лишнее удаляют администраторы")}
        {isOwner &&
          !REVIEW_MODE &&
          toggle(
            "adult",
            "Канал 18+",
            "Только для совершеннолетних: подписчики подтверждают, что им есть 18. Ставится, пока в канале нет подписчиков",
          )}
        {isOwner && (
          <Row
            title="Сбросить пригласительную ссылку"
            sub="Старая ссылка перестанет работать"
            onClick={resetting ? undefined : () => void resetLink()}
          />
        )}
      </div>
      {isOwner && form.adult && !chat.adult && <p className="notice">{REVIEW_NOTE}</p>}
      {isOwner && start.adult && (
        <>
          <h2 className="section-h">Платный доступ</h2>
          <Field
            label="Подписка на 30 дней, USDT VLM"
            hint="Пусто — без подписки. Подписчик платит сам и продлевает вручную. Вам 70% сразу на баланс, площадке 30%."
          >
            <input
              className="input"
              inputMode="decimal"
              maxLength={8}
              placeholder="например, 10"
              value={form.sub_price}
              onChange={(event) => {
                // Filtered before it reaches the draft, so the input never shows a character that
                // was refused.
                const sub_price = onlyPrice(event.target.value)
                // Clearing the price also turns "closed" off in the same change, because its
                // switch is disabled without a price and could not be turned off by hand. Typing
                // "10" changes only sub_price; typing "abc" leaves "" and yields { sub_price: "",
                // closed: false }.
                change({ sub_price, ...(!sub_price.trim() && { closed: false }) })
              }}
            />
          </Field>
          <div className="list">
            {toggle(
              "closed",
              "Закрытый канал",
              hasPrice
                ? "Все посты и трансляции — только подписчикам. Остальные видят название, описание и карточку «Подписка»"
                : "Сначала укажите цену подписки",
              !hasPrice,
            )}
          </div>
          <p className="hint">
            Продать отдельный пост или альбом можно при публикации: над полем ввода выберите «Платный» и цену.
          </p>
          <Field
            label="Приват в эфире, USDT VLM за минуту"
            hint="Пусто — без приватов. Зритель зовёт вас в приват во время эфира, вы принимаете или отклоняете. Видео один на один, остальные видят «Ведущий в привате». Минута удерживается заранее, вам 70% сразу на баланс."
          >
            <input
              className="input"
              inputMode="decimal"
              maxLength={8}
              placeholder="например, 2"
              value={form.private_price}
              onChange={(event) => change({ private_price: onlyPrice(event.target.value) })}
            />
          </Field>
        </>
      )}
      <button type="submit" className="btn primary block" disabled={saving || !form.name.trim()}>
        {saving ? "Сохраняем…" : "Сохранить"}
      </button>
    </form>
  )
}
