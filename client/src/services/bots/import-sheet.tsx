/*
 * Links an existing Telegram bot by its token, then shows what to change in that bot's code.
 * `ImportSheet` checks the typed token, sends it with an idempotency key and passes the token and
 * the server's result to `onImported`. `ImportedSheet` takes that same pair, sums up what was
 * brought over and builds the snippets from the token and the origin of the API base. The typed
 * text is held by the parent, not by the sheet.
 */
import type { TelegramLinkResult } from "@contract/own-bots.ts"
import { TELEGRAM_API } from "@/core/base/config.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Icon, Sheet } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./bots.module.css"
import { CopyBox, CopyId } from "./copy-box.tsx"
import { linkSnippets, originOf } from "./snippets.ts"

export const TOKEN_EXAMPLE = "123456789:AAE…"
/**
 * Digits, a colon, then at least 30 letters, digits, underscores or hyphens, with nothing around
 * them. It checks the shape only, to enable the button; whether the token works is for the server
 * to say.
 */
const TOKEN = /^\d+:[\w-]{30,}$/

/**
 * The token travels with the result because the copied snippets contain it in full.
 */
export interface Imported {
  token: string
  result: TelegramLinkResult
}

interface Props {
  /**
   * When false, a notice is shown, but the form can still be sent.
   */
  https: boolean
  token: string
  onToken: (token: string) => void
  onClose: () => void
  onImported: (imported: Imported) => void
}

/** Brings a bot of Telegram here: one bot then serves both. */
export function ImportSheet({ https, token: typed, onToken, onClose, onImported }: Props) {
  // The field keeps exactly what was typed, while the check, the request and `onImported` all use
  // the trimmed form, so a space pasted after the token does no harm.
  const token = typed.trim()
  const once = useOneEffect()
  const [link, busy] = useAction(async () => {
    // The token tells `once` which effect this is, and the key it gives back goes with the
    // request.
    const result = await once(token, (idemKey) =>
      api<TelegramLinkResult>("/api/bots/import-telegram", { method: "POST", body: { token }, idemKey }),
    )
    // A failed request throws above, so the parent hears only of imports that the server
    // confirmed.
    onImported({ token, result })
  })
  return (
    <Sheet open title="Подключить Telegram-бота" onClose={onClose}>
      <form className={css.form} inert={busy} onSubmit={inPage(() => void link())}>
        <p className="hint">
          Токен от @BotFather (вид <code>{TOKEN_EXAMPLE}</code>). Мы проверим его в Telegram, скопируем имя, аватар,
          описание, команды и кнопку меню, и переключим получение сообщений Telegram через Vellomirk. Ваш бот в Telegram
          продолжит работать как раньше.
        </p>
        <Field label="Токен Telegram-бота">
          <input
            className="input"
            value={typed}
            placeholder={TOKEN_EXAMPLE}
            {...VERBATIM}
            // biome-ignore lint/a11y/noAutofocus: the sheet was opened to enter it
            autoFocus
            onChange={({ target }) => onToken(target.value)}
          />
        </Field>
        {!https && <p className="notice">Сервер должен быть доступен по https, иначе Telegram не примет webhook.</p>}
        <button type="submit" className="btn primary block" disabled={busy || !TOKEN.test(token)}>
          {busy ? "Проверяем в Telegram…" : "Подключить"}
        </button>
        <p className="hint">
          Если бот работал через webhook напрямую на ваш сервер — мы заменим его на свой и будем пересылать апдейты вам
          (укажите ваш URL в настройках бота или вызовите setWebhook через наш API). Если через getUpdates — ничего
          менять не нужно.
        </p>
      </form>
    </Sheet>
  )
}

/**
 * Joins two independent halves: what was brought over, and whether the webhook was set. With an
 * avatar, 3 commands and a webhook, a new link reads "Перенесено: аватар, 3 команд · апдейты
 * Telegram идут через Vellomirk".
 */
function broughtOver({ telegram: { imported, webhook_set, note }, existing }: TelegramLinkResult): string {
  const { avatar, description, commands, menu_button } = imported
  // `commands` is a count, not a flag: 0 gives false, which the filter removes together with the
  // other absent parts.
  const items = [
    avatar && "аватар",
    description && "описание",
    commands > 0 && `${commands} команд`,
    menu_button && "кнопка меню",
  ].filter(Boolean)
  // An updated link does not list the items. For a new one with no items, `join` gives an empty
  // string, which is falsy, so the name alone is mentioned.
  const first = existing ? "Привязка обновлена" : `Перенесено: ${items.join(", ") || "имя"}`
  return `${first} · ${webhook_set ? "апдейты Telegram идут через Vellomirk" : `webhook Telegram не установлен: ${note}`}`
}

/** What is left to do in the bot's code. The token is forgotten with the sheet. */
export function ImportedSheet({
  token,
  result,
  apiBase,
  onClose,
}: Imported & { apiBase: string; onClose: () => void }) {
  const { bot, telegram, my_id } = result
  const origin = originOf(apiBase)
  // Each snippet shows a short form but copies the full one with the token in it. The labels are
  // the React keys too, so no two snippets may share one.
  return (
    <Sheet open tall title="Бот подключён" onClose={onClose}>
      <div className={css.form}>
        <div className="card">
          <b>
            <Icon name="check" size={20} />@{telegram.username} → @{bot.username}
          </b>
          <p>{broughtOver(result)}</p>
        </div>
        <h3>Шаг 1 — одна строка в коде</h3>
        <p className="hint">
          Замените <code>{TELEGRAM_API}</code> на <code>{origin}</code>. Токен остаётся ваш Telegram-токен.
        </p>
        {linkSnippets(origin, token).map(({ label, shown, copied }) => (
          <CopyBox key={label} label={label} shown={shown} text={copied} />
        ))}
        <h3>Шаг 2 — админ в обоих мессенджерах</h3>
        <p className="hint">
          Если в боте есть список админов по Telegram-ID, добавьте туда ваш ID в Vellomirk: <CopyId id={my_id} />. ID
          Vellomirk не пересекаются с Telegram, поэтому подделать админа из мессенджера нельзя.
        </p>
        <h3>Шаг 3 — оплата</h3>
        <p className="hint">
          Пользователи Vellomirk платят через sendInvoice с баланса USDT VLM или картой через трейдера; вы получаете
          successful_payment как в Telegram. Пользователи Telegram — как раньше.
        </p>
        <button type="button" className="btn primary block" onClick={onClose}>
          Готово
        </button>
      </div>
    </Sheet>
  )
}
