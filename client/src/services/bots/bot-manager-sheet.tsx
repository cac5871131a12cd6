/*
 * Lists a person's own bots and gathers the ways to get, import and manage one. A single load
 * supplies the bots and the platform's settings; the sheets on top are chosen by local state and
 * call `reload` after anything that may have changed the list. New tokens, whether from creating a
 * bot or from renewing one, end up in the same `token` state and are shown by the same sheet.
 * Everything that leads to a chat leaves through `openChat`.
 */
import type { Chat } from "@contract/chat.ts"
import type { BotPlatformInfo, BotRecord, BotTokenReply, PaymentsSupportReply } from "@contract/own-bots.ts"
import { useState } from "react"
import { fmtInt } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, Sheet, Waiting } from "@/core/ui/kit.ts"
import type { PickedPhoto } from "@/social/shared/photo-picker.tsx"
import { BotSettings } from "./bot-settings.tsx"
import css from "./bots.module.css"
import { CopyId } from "./copy-box.tsx"
import { CreateBotSheet, type NewToken, TokenSheet } from "./create-bot-sheet.tsx"
import { type Imported, ImportedSheet, ImportSheet } from "./import-sheet.tsx"

interface Props {
  onClose: () => void
  onOpenChat: (chat: Chat) => void
}

/** The person's own bots, with all the ways to a new one. */
export function BotManagerSheet({ onClose, onOpenChat }: Props) {
  const createDirect = useApp((app) => app.createDirect)
  // Until this arrives, importing from Telegram counts as available: the checks look for an
  // explicit `false`, not for a missing value. The sheets for tokens, import results and settings
  // wait for `data`, because they need its fields.
  const { data, error, reload } = useLoad((signal) => api<BotPlatformInfo>("/api/bots", { signal }), [])
  // One value for both ways to a new bot, so the two sheets can't be open together.
  const [making, setMaking] = useState<"new" | "telegram" | null>(null)
  // Kept here and not in the creation sheet, which is unmounted on closing: a picked photo
  // survives that and is dropped only once a bot has been created.
  const [photo, setPhoto] = useState<PickedPhoto | null>(null)
  const [token, setToken] = useState<NewToken | null>(null)
  // Lives here for the same reason as the photo: closing the import sheet keeps what was typed,
  // and only a finished import clears it.
  const [telegramToken, setTelegramToken] = useState("")
  const [imported, setImported] = useState<Imported | null>(null)
  // The record as it was when the settings were opened. A later reload doesn't replace it.
  const [settingsOf, setSettingsOf] = useState<BotRecord | null>(null)

  // Closes this sheet before the parent opens the chat.
  const openChat = (chat: Chat) => {
    onClose()
    onOpenChat(chat)
  }
  // Shared by the creation sheet and the request for payments. As it belongs to this component, it
  // outlives the creation sheet, so closing and reopening that sheet doesn't start with a new one.
  const once = useOneEffect()
  const father = data?.botfather
  const [openFather, opening] = useAction(async () => {
    // Nothing to open before the load is done; the button is disabled then too.
    if (!father) return
    const { id, username, name } = father
    // The user record is put together from the loaded `botfather` fields, with `name` passed as
    // `display_name`.
    openChat(await createDirect({ id, is_bot: true, username, display_name: name }))
  })
  // The settings sheet passes a username, the general button doesn't. Without one, a person's only
  // bot is assumed: a single bot "shop_bot" gives `{ bot: "shop_bot" }`, while none or several
  // give an empty body, as there is no telling which is meant.
  const [askPayments, asking] = useAction(async (username?: string) => {
    const bot = username ?? (data?.bots.length === 1 ? data.bots[0]!.username : undefined)
    const body = bot ? { bot } : {}
    // The body also serves as the key for `once`, so requests about different bots are told apart,
    // and the `idemKey` it supplies goes along with the request.
    const { chat } = await once(body, (idemKey) =>
      api<PaymentsSupportReply>("/api/support/payments", { method: "POST", body, idemKey }),
    )
    openChat(chat)
  })
  // The new token comes only with this reply, so it is put on screen first; the list is then
  // reloaded without being waited for, and a slow reload doesn't keep the buttons disabled.
  const [renew, renewing] = useAction(async ({ id, name, username }: BotRecord) => {
    const reply = await api<BotTokenReply>(`/api/bots/${id}/rotate-token`, { method: "POST" })
    setToken({ token: reply.token, name, username })
    void reload()
  })

  return (
    <Sheet open tall title="Мои боты" onClose={onClose}>
      <div className="card">
        <b>Свой бот — как в Telegram</b>
        <p>
          Боты здесь создаются и работают так же: напишите @BotFather команду /newbot — и получите токен. Тот же Bot API
          и те же библиотеки, меняется только адрес сервера. Уже есть бот в Telegram — перенесите его, и один бот будет
          работать в обоих мессенджерах.
        </p>
        <button type="button" className="btn primary" disabled={!father || opening} onClick={() => void openFather()}>
          Открыть BotFather
        </button>
        <button
          type="button"
          className="btn ghost"
          disabled={data?.tg_mirror === false}
          onClick={() => setMaking("telegram")}
        >
          Перенести бота из Telegram
        </button>
        <button type="button" className="btn ghost" onClick={() => setMaking("new")}>
          Создать бота здесь
        </button>
      </div>
      <div className="card">
        <b>Приём оплаты</b>
        <p>
          Работает сразу: бот выставляет счёт (sendInvoice), покупатель платит с баланса USDT VLM в один тап или картой
          через P2P. Хотите подключить свой приём платежей — вашу кассу или процессинг? Напишите в поддержку, подключим.
        </p>
        <button type="button" className="btn ghost" disabled={asking} onClick={() => void askPayments()}>
          Подключить приём платежей
        </button>
      </div>
      {!data && <Waiting error={error} onRetry={reload} />}
      {data?.bots.length === 0 && (
        <Empty
          icon="bot"
          title="Ботов пока нет"
          text="Создайте бота: магазин, поддержка, рассылка — с приёмом оплаты в USDT VLM или картой."
        />
      )}
      {data?.bots.map((bot) => (
        <BotCard
          key={bot.id}
          bot={bot}
          renewing={renewing}
          onSettings={() => setSettingsOf(bot)}
          onRenew={() => void renew(bot)}
        />
      ))}
      {data && <SafetyCard info={data} />}

      {making === "new" && (
        <CreateBotSheet
          once={once}
          photo={photo}
          onPhoto={setPhoto}
          onClose={() => {
            setMaking(null)
            // After a lost answer the bot may have been made.
            void reload()
          }}
          onCreated={(made) => {
            // Shows the token, closes the form and drops the photo, so that the next bot doesn't
            // start with this one's picture.
            setToken(made)
            setMaking(null)
            setPhoto(null)
            void reload()
          }}
        />
      )}
      {making === "telegram" && (
        <ImportSheet
          https={data?.https !== false}
          token={telegramToken}
          onToken={setTelegramToken}
          onClose={() => setMaking(null)}
          onImported={(made) => {
            // The result is kept apart from `making`, so it stays on screen after the import sheet
            // has gone. The Telegram token is no longer needed and is cleared.
            setImported(made)
            setMaking(null)
            setTelegramToken("")
            void reload()
          }}
        />
      )}
      {data && token && <TokenSheet {...token} apiBase={data.api_base} onClose={() => setToken(null)} />}
      {data && imported && <ImportedSheet {...imported} apiBase={data.api_base} onClose={() => setImported(null)} />}
      {data && settingsOf && (
        <BotSettings
          bot={settingsOf}
          https={data.https}
          tgMirror={data.tg_mirror}
          onPayments={() => void askPayments(settingsOf.username)}
          onClose={() => {
            // The settings sheet works on its own copy of the bot, so the cards learn of its
            // changes, or of a deletion, only through this reload.
            setSettingsOf(null)
            void reload()
          }}
        />
      )}
    </Sheet>
  )
}

interface CardProps {
  bot: BotRecord
  /**
   * One flag for all cards: while one token is being renewed, the button is disabled on each of
   * them.
   */
  renewing: boolean
  onSettings: () => void
  onRenew: () => void
}

function BotCard({ bot, renewing, onSettings, onRenew }: CardProps) {
  const { name, username, avatar, webhook_url, tg_linked, tg_username, stats, stopped, token_revoked } = bot
  // Entries that don't apply are false and get filtered out before joining. A bot without a
  // webhook or a mirror, with 12 chats and nothing pending, reads "getUpdates (long polling) ·
  // чатов: 12".
  const facts = [
    webhook_url ? `webhook: ${webhook_url}` : "getUpdates (long polling)",
    tg_linked && `зеркало @${tg_username}`,
    `чатов: ${stats.chats}`,
    stats.pending_updates > 0 && `не доставлено: ${stats.pending_updates}`,
  ]
  return (
    <article className="card">
      <div className={css.bot}>
        <Avatar user={{ display_name: name, username, avatar, is_bot: true }} />
        <div>
          <b>{name}</b>
          <small>@{username}</small>
        </div>
        {tg_linked && <span className="chip green">TG</span>}
      </div>
      <p>{facts.filter(Boolean).join(" · ")}</p>
      {stopped && (
        <div className="error">
          Бот остановлен командой Vellomirk{stopped.reason && `: ${stopped.reason}`}. Писать ему нельзя, API отвечает
          «bot is suspended». Если это ошибка — напишите в поддержку.
        </div>
      )}
      {token_revoked && (
        <div className="notice">Токен отозван командой Vellomirk — выпустите новый кнопкой «Новый токен».</div>
      )}
      <div className={css.buttons}>
        <button type="button" className="btn ghost sm" onClick={onSettings}>
          Настроить
        </button>
        <button type="button" className="btn ghost sm" disabled={renewing} onClick={onRenew}>
          Новый токен
        </button>
      </div>
    </article>
  )
}

/**
 * Fixed text around three loaded values: the API address, the offset at which user ids begin, and
 * the person's own id, which can be copied for a bot's list of admins.
 */
function SafetyCard({ info: { api_base, id_offset, my_id } }: { info: BotPlatformInfo }) {
  return (
    <div className="card">
      <b>Безопасность для бизнеса</b>
      <p>
        • Адрес API: <code>{api_base}&lt;method&gt;</code> — тот же Bot API, тот же токен.
      </p>
      <p>
        • ID пользователей Vellomirk начинаются с {fmtInt(id_offset)} и никогда не совпадают с Telegram-ID. Проверка
        «админ по ID» в вашем боте не обходится из мессенджера.
      </p>
      <p>
        • Ваш ID для списка админов бота: <CopyId id={my_id} /> (нажмите — скопируется). Добавьте его рядом с вашим
        Telegram-ID — и вы админ в обоих мессенджерах.
      </p>
      <p>
        • Токен Telegram хранится на сервере в зашифрованном виде и никогда не показывается повторно. Один Telegram-бот
        можно подключить только к одному аккаунту Vellomirk.
      </p>
      <p>
        • Управлять ботом может только владелец аккаунта; webhook защищён секретом (X-Telegram-Bot-Api-Secret-Token);
        при отвязке webhook в Telegram снимается.
      </p>
    </div>
  )
}
