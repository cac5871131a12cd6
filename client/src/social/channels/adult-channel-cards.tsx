/*
 * Three cards that tell what an 18+ channel's state is: how its review went, what access to it
 * costs and has earned, and the reader's own subscription. Each draws from the chat it is given
 * and keeps no copy of it. Changes go through useAction, whose busy flag disables the button until
 * the action ends. Sending a channel for review again passes the server's reply to the app store,
 * and paying is left to subscribeToChannel.
 */
import type { Chat, ChatReply } from "@contract/chat.ts"
import { fmtDayMonth } from "@/core/base/dates.ts"
import { fmtInt } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { subscribeToChannel } from "../shared/subscription.ts"
import css from "./channels.module.css"

// What an 18+ channel says of its review, its prices and its subscription.

const REVIEWS = { approved: "опубликован", rejected: "не прошёл проверку", pending: "на проверке" }

/**
 * A channel without adult_status counts as pending. The status picks both the heading and the
 * paragraph, so a new one needs an entry in REVIEWS and in texts.
 */
export function ReviewCard({ chat: { id, adult_status = "pending", adult_note, my_role } }: { chat: Chat }) {
  const toast = useToast()
  const app = useAppStore()
  // The review is asked for again by setting the adult mark once more through the channel's
  // ordinary PATCH. The toast waits for showAnswer, so a request that fails never claims the
  // channel was sent.
  const [again, busy] = useAction(async () => {
    const formData = new FormData()
    formData.set("adult", "true")
    await app.getState().showAnswer(api<ChatReply>(`/api/channels/${id}`, { method: "PATCH", formData }))
    toast("Канал снова отправлен на проверку", "success")
  })
  // All three texts are built on every render and one is picked below. A rejection without a note,
  // or with an empty one, reads "не указана" as its reason.
  const texts = {
    approved: "Подписчики при входе подтверждают, что им есть 18 лет.",
    rejected: `Причина: ${adult_note || "не указана"}. Исправьте и отправьте снова.`,
    pending:
      "Модератор напишет вам в чате «Модерация Vellomirk»: попросит фото паспорта и включить камеру. Пока идёт проверка, канал видите только вы и администраторы — его можно оформлять.",
  }
  return (
    <div className="card">
      <b>🔞 Канал 18+ · {REVIEWS[adult_status]}</b>
      <p>{texts[adult_status]}</p>
      {adult_status === "rejected" && my_role === "owner" && (
        <button type="button" className="btn primary sm" disabled={busy} onClick={() => void again()}>
          Отправить на проверку снова
        </button>
      )}
    </div>
  )
}

/**
 * Prices come from the chat itself, earnings from paid_stats. Without paid_stats the whole block
 * of sums is left out; the button for changing prices is there for the owner alone.
 */
export function PaidCard({ chat, onEdit }: { chat: Chat; onEdit: () => void }) {
  // A missing price is taken as 0, and 0 means that the thing isn't sold: the text then says there
  // is no subscription or no private show. That a channel is closed is mentioned only beside a
  // subscription price.
  const { sub_price = 0, private_price = 0, closed, paid_stats, my_role } = chat
  const subscription = sub_price
    ? `Подписка — ${fmtCoin(sub_price)} за 30 дней${closed ? ". Канал закрытый: все посты и трансляции только подписчикам" : ""}.`
    : "Подписки нет."
  const privates = private_price ? `Приват в эфире — ${fmtCoin(private_price)} за минуту.` : "Приватов нет."
  // Either period may be missing by itself, so the month's rows and the all-time total are each
  // shown on their own condition.
  const { month, all } = paid_stats ?? {}
  // Zero minutes add nothing to the label; 90 minutes make it "Приваты · 90 мин".
  const minutes = month?.private_minutes ? ` · ${fmtInt(month.private_minutes)} мин` : ""
  // Labels serve as React keys below, so they have to differ from one another. Without a month the
  // list is empty and no row is drawn. The total above the rows is the server's figure, not a sum
  // of these four.
  const sums: [label: string, sum: number][] = month
    ? [
        ["Подписки", month.subscriptions],
        ["Платные посты", month.posts],
        [`Приваты${minutes}`, month.privates],
        ["Донаты в эфирах", month.tips],
      ]
    : []
  return (
    <div className="card">
      <b>
        <Icon name="lock" size={17} /> Платный доступ
      </b>
      <p>
        {`${subscription} ${privates} Отдельный пост или альбом продаётся при публикации — над полем ввода выберите «Платный». Вам 70% сразу на баланс.`}
      </p>
      {paid_stats && (
        <div className={css.sums}>
          <div>
            Подписчиков с оплатой <b>{fmtInt(paid_stats.active_subs)}</b>
          </div>
          {month && <b>Вам за 30 дней · {fmtCoin(month.total)}</b>}
          {sums.map(([label, sum]) => (
            <div key={label}>
              {label} <span>{fmtCoin(sum)}</span>
            </div>
          ))}
          {all && (
            <div className={css.facts}>
              За всё время <span>{fmtCoin(all.total)}</span>
            </div>
          )}
        </div>
      )}
      {my_role === "owner" && (
        <button type="button" className="btn ghost sm" onClick={onEdit}>
          Настроить цены
        </button>
      )}
    </div>
  )
}

/**
 * Two separate fields steer the card: sub_until chooses between the paid and the unpaid wording,
 * can_buy decides whether there is a button at all. A paid subscription with can_buy therefore
 * offers another 30 days.
 */
export function SubscriptionCard({ chat }: { chat: Chat }) {
  const { name, sub_price = 0, sub_until, closed, can_buy } = chat
  const app = useAppStore()
  const toast = useToast()
  const price = fmtCoin(sub_price)
  const [subscribe, busy] = useAction(() =>
    subscribeToChannel(app, toast, chat, `«${name}» — ${price} за 30 дней. Сама не продлевается.`),
  )
  return (
    <div className="card">
      <b>
        <Icon name="lock" size={17} /> Подписка
      </b>
      <p>
        {sub_until
          ? `Оплачена до ${fmtDayMonth(sub_until)}. Сама не продлевается.`
          : `${price} за 30 дней — открывает посты для подписчиков${closed ? " и трансляции" : ""}.`}
      </p>
      {can_buy && (
        <button
          type="button"
          className={`btn ${sub_until ? "outline" : "primary"} sm`}
          disabled={busy}
          onClick={() => void subscribe()}
        >
          {sub_until ? "Продлить на 30 дней" : `Оформить за ${price}`}
        </button>
      )}
    </div>
  )
}
