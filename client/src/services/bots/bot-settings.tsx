/*
 * Edits one bot: its name, description, photo, webhook, Telegram mirror and, at the end, its
 * existence. The sheet holds its own copy of the bot, and each successful change replaces that
 * copy with the one from the server's reply, so it never reloads by itself. Profile, webhook and
 * attaching share one action, photos have a second, and detaching and deleting each have their
 * own. The parent learns of the changes when the sheet closes.
 */
import type { BotRecord, BotReply, TelegramLinkResult } from "@contract/own-bots.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Avatar, Confirm, Field, Icon, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { PhotoPicker } from "@/social/shared/photo-picker.tsx"
import css from "./bots.module.css"
import { sendBotPhoto } from "./create-bot-sheet.tsx"
import { TOKEN_EXAMPLE } from "./import-sheet.tsx"

interface Props {
  bot: BotRecord
  /**
   * False only adds a remark to the attach form; what disables that form is `tgMirror`.
   */
  https: boolean
  /** Bots of Telegram can be attached. */
  tgMirror: boolean
  onPayments: () => void
  onClose: () => void
}

/**
 * Least length of a trimmed Telegram token before the attach button is enabled: 29 characters are
 * refused, 30 pass. It only stops obviously incomplete input, the real check is left to the
 * request.
 */
const SHORTEST_TOKEN = 30

export function BotSettings({ bot: opened, https, tgMirror, onPayments, onClose }: Props) {
  const toast = useToast()
  // The prop is read only for the first value; from then on the replies keep this up to date.
  const [bot, setBot] = useState(opened)
  // The fields start from the bot and then go their own way. A reply that updates `bot` doesn't
  // touch them, so saving a photo can't wipe out a name that is still being typed.
  const [name, setName] = useState(bot.name)
  const [about, setAbout] = useState(bot.about ?? "")
  const [webhook, setWebhook] = useState(bot.webhook_url ?? "")
  // Starts empty even if the webhook has a secret, because none is read from the record. A blank
  // field is sent as undefined, not as an empty string.
  const [secret, setSecret] = useState("")
  const [token, setToken] = useState("")
  const [sure, setSure] = useState(false)
  const path = `/api/bots/${bot.id}`
  // Used for deletion only; it supplies the key sent with that request.
  const once = useOneEffect()

  // The request runs first, so a failure leaves the shown bot as it was. An empty `done` means no
  // toast here, which `attach` relies on because it shows its own.
  const apply = async (request: () => Promise<BotReply>, done: string) => {
    setBot((await request()).bot)
    if (done) toast(done, "success")
  }
  // Shared by both forms and by attaching a Telegram bot, so these can't run side by side.
  const [change, isChanging] = useAction(apply)
  // A second `useAction`: a photo is ready some time after it was picked, and must not get lost because something else
  // is being saved.
  const [changePhoto, isPhotoChanging] = useAction(apply)
  // Disables the submit buttons during either kind of change, though a photo can still be sent
  // while a form is being saved.
  const busy = isChanging || isPhotoChanging
  // Returns a submit handler and doesn't send anything itself. It is called on each render, so
  // `body` holds the current field values. An emptied webhook field goes out as an empty string,
  // which is how the bot returns to getUpdates.
  const patch = (body: object) =>
    inPage(() => void change(() => api<BotReply>(path, { method: "PATCH", body }), "Сохранено"))
  // Passed to `change` as the request, so it has to return the whole result: `apply` takes the
  // updated `bot` out of it, and that swaps this form for the card of the linked bot.
  const attach = async () => {
    const body = { token: token.trim() }
    const result = await api<TelegramLinkResult>(`${path}/telegram`, { method: "POST", body })
    const { username, webhook_set, note } = result.telegram
    // Cleared only after success; when the request fails, the typed token stays for another try.
    setToken("")
    // The bot is linked in both cases. A webhook that couldn't be set is reported as an error
    // along with the server's note, but nothing is thrown, so the new state still reaches the
    // sheet.
    if (webhook_set) toast(`Привязан @${username}`, "success")
    else toast(`Привязан @${username}, но webhook не установлен: ${note}`, "error")
    return result
  }
  // Takes the bot straight from the reply, which brings the attach form back once it is no longer
  // linked.
  const [detach, detaching] = useAction(async () =>
    setBot((await api<BotReply>(`${path}/telegram`, { method: "DELETE" })).bot),
  )
  const [remove] = useAction(async () => {
    // The constant key is enough, as the sheet deals with a single bot.
    await once("remove", (idemKey) => api(path, { method: "DELETE", idemKey }))
    // Only after a successful deletion; a failure leaves the sheet open.
    onClose()
  })

  return (
    <Sheet open tall title={`@${bot.username}`} onClose={onClose}>
      <div className={css.form}>
        <div className={css.photo} inert={isPhotoChanging}>
          <PhotoPicker
            title="Сменить фото"
            photo={null}
            size={72}
            onPick={(photo) => {
              const send = (small: File) => changePhoto(() => sendBotPhoto(bot.id, small), "Фото обновлено")
              // `photo` is a promise of the prepared file, or null when there is nothing to send.
              // The empty handler ends a failed preparation quietly; it doesn't cover `send`,
              // whose failures belong to `changePhoto`.
              photo?.then(send, () => {})
            }}
            caption={
              <>
                <Icon name="camera" size={16} />
                {bot.avatar ? "Сменить фото" : "Добавить фото"}
              </>
            }
          >
            <Avatar user={{ ...bot, display_name: name, is_bot: true }} size={72} />
          </PhotoPicker>
          {bot.avatar && (
            <button
              type="button"
              disabled={busy}
              onClick={() =>
                void changePhoto(() => api<BotReply>(`${path}/avatar`, { method: "DELETE" }), "Фото удалено")
              }
            >
              Удалить фото
            </button>
          )}
        </div>
        <form className={css.form} onSubmit={patch({ name: name.trim(), about: about.trim() })}>
          <Field label="Имя">
            <input className="input" value={name} maxLength={64} onChange={({ target }) => setName(target.value)} />
          </Field>
          <Field label="Описание">
            <textarea
              className="input"
              rows={3}
              value={about}
              maxLength={500}
              onChange={({ target }) => setAbout(target.value)}
            />
          </Field>
          <button type="submit" className="btn primary" disabled={busy}>
            Сохранить
          </button>
        </form>

        <h3>Доставка апдейтов</h3>
        <form
          className={css.form}
          onSubmit={patch({ webhook_url: webhook.trim(), webhook_secret: secret.trim() || undefined })}
        >
          <Field
            label="Webhook URL"
            hint="Пусто — бот забирает апдейты через getUpdates. Можно также вызвать setWebhook через API."
          >
            <input
              className="input"
              value={webhook}
              placeholder="https://bot.example.com/hook"
              inputMode="url"
              autoCapitalize="none"
              autoCorrect="off"
              spellCheck={false}
              onChange={({ target }) => setWebhook(target.value)}
            />
          </Field>
          <Field label="Секрет (заголовок X-Telegram-Bot-Api-Secret-Token)">
            <input
              className="input"
              value={secret}
              placeholder="необязательно"
              {...VERBATIM}
              onChange={({ target }) => setSecret(target.value)}
            />
          </Field>
          <button type="submit" className="btn primary" disabled={busy}>
            Применить
          </button>
        </form>

        <h3>Зеркало Telegram</h3>
        {bot.tg_linked ? (
          <div className="card">
            <b>
              <Icon name="telegram" size={20} />
              Привязан @{bot.tg_username}
            </b>
            <p>
              Апдейты из Telegram приходят в тот же webhook/getUpdates; вызовы с telegram-chat_id проксируются в
              Telegram. Один код — два мессенджера.
            </p>
            <button type="button" className="btn danger sm" disabled={detaching} onClick={() => void detach()}>
              Отвязать
            </button>
          </div>
        ) : (
          <form className="card" onSubmit={inPage(() => void change(attach, ""))}>
            <p>
              Вставьте токен вашего Telegram-бота от @BotFather. Мы установим webhook Telegram на наш сервер и будем
              пересылать апдейты вам, а ваши вызовы для Telegram-чатов — в Telegram.
              {!https && " Для этого сервер должен быть доступен по https (PUBLIC_URL)."}
            </p>
            <input
              className="input"
              value={token}
              disabled={!tgMirror}
              placeholder={TOKEN_EXAMPLE}
              aria-label="Токен Telegram-бота"
              {...VERBATIM}
              onChange={({ target }) => setToken(target.value)}
            />
            <button
              type="submit"
              className="btn primary"
              disabled={busy || !tgMirror || token.trim().length < SHORTEST_TOKEN}
            >
              Привязать
            </button>
          </form>
        )}

        <h3>Платежи</h3>
        <p className="hint">
          Медиа: <code>sendPhoto</code>/<code>sendDocument</code>/<code>sendVideo</code>/<code>sendVoice</code>{" "}
          принимают https-ссылку, загрузку файла (multipart) или <code>file_id</code> (у зеркальных ботов — и Telegram-
          <code>file_id</code>, файл копируется автоматически). Mini Apps: кнопки <code>web_app</code> и{" "}
          <code>setChatMenuButton</code> открывают ваше веб-приложение прямо в чате; <code>initData</code> подписан как
          в Telegram (у зеркальных ботов — Telegram-токеном, поэтому существующая проверка на бэкенде проходит без
          изменений).
        </p>
        <p className="hint">
          Метод <code>sendInvoice</code> создаёт счёт: пользователь платит с баланса в один тап или картой, вы получаете{" "}
          <code>successful_payment</code>. Выплаты приходят в магазин бота (Кошелёк → P2P → Магазины).
        </p>
        <p className="hint">Свой приём платежей — ваша касса или процессинг — подключается через поддержку.</p>
        <button type="button" className="btn ghost" onClick={onPayments}>
          Подключить приём платежей
        </button>

        <h3>Опасная зона</h3>
        <div className="list">
          <Row
            icon="trash"
            danger
            title="Удалить бота"
            sub="Токен перестанет работать, чаты закроются"
            onClick={() => setSure(true)}
          />
        </div>
      </div>
      <Confirm
        open={sure}
        title={`Удалить @${bot.username}?`}
        text="Действие необратимо."
        confirmLabel="Удалить"
        danger
        onConfirm={() => void remove()}
        onCancel={() => setSure(false)}
      />
    </Sheet>
  )
}
