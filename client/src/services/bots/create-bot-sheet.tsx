/*
 * Collects a name, username, description and optional photo, creates a bot on the server and shows
 * its token. The typed fields live in a form draft, while the photo and the `once` handle belong
 * to the parent. On submit the order is fixed: the bot is created, the draft is dropped, the photo
 * goes to the new bot's ID, and only then does `onCreated` hand over the token. `TokenSheet` takes
 * that same `NewToken`, plus the API base, to show the token with lines to copy.
 */
import type { BotCreatedReply, BotRecord } from "@contract/own-bots.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import type { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Sheet, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { PhotoPicker, type PickedPhoto } from "@/social/shared/photo-picker.tsx"
import css from "./bots.module.css"
import { CopyBox } from "./copy-box.tsx"
import { methodUrl, nodeLine, originOf, pythonLine } from "./snippets.ts"

export interface NewToken {
  token: string
  name: string
  username: string
}

interface Props {
  /** Outlives the sheet: closed after a lost answer and opened again, it still makes one bot. */
  once: ReturnType<typeof useOneEffect>
  /**
   * Awaited at submit; null makes the bot without a photo.
   */
  photo: PickedPhoto | null
  onPhoto: (photo: PickedPhoto | null) => void
  onClose: () => void
  onCreated: (token: NewToken) => void
}

/**
 * Needs the ID of a bot that already exists, so it can run only after creation. A failed upload
 * rejects, and the caller decides what that means.
 */
export async function sendBotPhoto(id: number, photo: File): Promise<{ bot: BotRecord }> {
  const formData = new FormData()
  formData.append("avatar", photo)
  return api(`/api/bots/${id}/avatar`, { method: "POST", formData })
}

/** What is typed stays until the bot is made. */
export function CreateBotSheet({ once, photo, onPhoto, onClose, onCreated }: Props) {
  const toast = useToast()
  const [typed, change, drop] = useFormDraft<{ name: string; username: string; about: string }>("bot")
  // The draft may hold only some fields, so the blanks come first and typed values override them:
  // `{ name: "Shop" }` still gives an empty string for the other two, and the inputs stay
  // controlled.
  const form = { name: "", username: "", about: "", ...typed }
  const name = form.name.trim()
  const [create, busy] = useAction(async () => {
    // Waited for first: if this fails, the action stops before any bot is made.
    const small = await photo
    // A blank description becomes undefined instead of an empty string.
    const body = { username: form.username.trim(), name, about: form.about.trim() || undefined }
    const { bot, token } = await once(body, (idemKey) =>
      api<BotCreatedReply>("/api/bots", { method: "POST", body, idemKey }),
    )
    // Reached only once the server has answered with a bot; a refused request throws above and
    // leaves the typed text in place.
    drop(form)
    // The bot exists by now, so a failed upload is caught and told in a toast. If it threw,
    // `onCreated` would be skipped and the token would never be shown.
    if (small) {
      await sendBotPhoto(bot.id, small).catch(({ message }: Error) =>
        toast(`Бот создан, но фото не загрузилось (${message}) — поставьте его в настройках`, "error"),
      )
    }
    onCreated({ token, name: bot.name, username: bot.username })
  })
  // The button needs a name that is not just spaces and a username ending in "bot" in either case.
  // The username field drops all but Latin letters, digits and underscores as they are typed:
  // "my-shop bot" becomes "myshopbot".
  return (
    <Sheet open title="Новый бот" onClose={onClose}>
      <form className={css.form} inert={busy} onSubmit={inPage(() => void create())}>
        <PhotoPicker
          title="Фото бота"
          photo={photo}
          onPick={onPhoto}
          size={72}
          caption={photo ? "Сменить фото" : "Фото бота — по желанию"}
        />
        <Field label="Имя (видно пользователям)">
          <input
            className="input"
            value={form.name}
            maxLength={64}
            placeholder="Магазин кроссовок"
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        <Field label="@имя бота" hint="Латиница, 5–32 символа, заканчивается на bot">
          <input
            className="input"
            value={form.username}
            maxLength={32}
            placeholder="krossy_bot"
            {...VERBATIM}
            onChange={({ target }) => change({ username: target.value.replace(/[^A-Za-z0-9_]/g, "") })}
          />
        </Field>
        <Field label="Описание (необязательно)">
          <textarea
            className="input"
            rows={3}
            value={form.about}
            maxLength={500}
            onChange={({ target }) => change({ about: target.value })}
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={busy || !name || !/bot$/i.test(form.username)}>
          {busy ? "…" : "Создать"}
        </button>
      </form>
    </Sheet>
  )
}

/** The only time that a token is seen. */
export function TokenSheet({ token, username, apiBase, onClose }: NewToken & { apiBase: string; onClose: () => void }) {
  // The library lines take only the origin, while the curl example needs the whole base with its
  // place for the token.
  const origin = originOf(apiBase)
  return (
    <Sheet open title="Токен бота" onClose={onClose}>
      <div className={css.form}>
        <p className="notice">Токен показывается один раз. Кто знает токен — управляет ботом.</p>
        <CopyBox label={`Токен @${username}`} text={token} />
        <CopyBox label="Пример" text={`curl -s ${methodUrl(apiBase, token, "getMe")}`} />
        <p className="hint">
          Python (aiogram): <code>{pythonLine(origin)}</code>. Node (telegraf): <code>{nodeLine(origin)}</code>.
        </p>
        <button type="button" className="btn primary block" onClick={onClose}>
          Сохранил(а)
        </button>
      </div>
    </Sheet>
  )
}
