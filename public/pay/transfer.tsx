/** @jsxImportSource hono/jsx/dom */

import { useLayoutEffect, useState } from "hono/jsx/dom"
import { amountToCopy, requisitesToCopy } from "../../client/src/exchange/order-texts.ts"
import { fmtRubExact } from "../../client/src/wallet/shared/money.ts"
import type { PayRequisites } from "../../contract/p2p.ts"
import type { PayOrder } from "../../contract/pay.ts"
import { Chat } from "./chat.tsx"
import { CopyButton } from "./copy-button.tsx"
import { ask } from "./dialogs.tsx"
import { destination, left } from "./formats.ts"
import { act, markPaid, msUntil, state } from "./order.ts"
import { TextField } from "./text-field.tsx"
import { clearText, texts } from "./texts.ts"

/** The words stay until they have arrived. */
export async function dispute() {
  // The untrimmed note is remembered from before the request. If the person types on meanwhile,
  // texts.note differs from it afterwards, and the newer words stay in the field.
  const { note } = texts
  if ((await act("/dispute", { note: note.trim() })) && texts.note === note) clearText("note")
}

async function confirmPaid({ pay_total_rub }: PayOrder) {
  const sure = await ask({
    text: `Вы уже перевели ${fmtRubExact(pay_total_rub)}? Нажимайте, только когда перевод отправлен из вашего банка.`,
    confirm: "Да, перевёл",
  })
  // Only null stops here: any other answer of ask, even an empty string, would go on to markPaid.
  if (sure !== null) await markPaid()
}

async function cancel() {
  const sure = await ask({
    text: "Отменить оплату? Отменяйте, только если вы не переводили деньги.",
    confirm: "Отменить оплату",
    cancel: "Назад",
    danger: true,
  })
  if (sure !== null) await act("/cancel")
}

async function admit() {
  const sure = await ask({
    text: "Подтвердите: вы НЕ переводили деньги. Оплата отменится.",
    confirm: "Да, я не переводил",
    cancel: "Назад",
    danger: true,
  })
  if (sure !== null) await act("/admit")
}

function TimeLeft({ until }: { until?: string }) {
  // The count itself is not read. Setting it once a second makes the component render again, so
  // that left(msUntil(until)) is worked out anew.
  const [, tick] = useState(0)
  useLayoutEffect(() => {
    const timer = setInterval(() => tick((count) => count + 1), 1000)
    // Without this the timer would go on after the countdown has left the screen, for instance
    // once the order is marked as paid.
    return () => clearInterval(timer)
  }, [])
  return (
    <p class="row">
      <span>Осталось на перевод</span> <b class="amber">{until && left(msUntil(until))}</b>
    </p>
  )
}

function Requisites({ order, to }: { order: PayOrder; to: PayRequisites }) {
  const { type, bank, details, holder } = to
  const isText = type === "text"
  // Three kinds are told apart here and in the two constants below: text, sbp and, for whatever
  // else, a card. For sbp with bank "X" the caption is «Перевод по СБП · X», the button offers to
  // copy the «телефон», and the sentence under it says « по номеру телефона в X».
  const caption = isText ? bank || "Реквизиты" : type === "sbp" ? `Перевод по СБП · ${bank ?? ""}` : "Номер карты"
  const what = isText ? "реквизиты" : type === "sbp" ? "телефон" : "номер"
  // Each variant begins with its own space, because JSX drops the line break between the bold sum
  // and {where}.
  const where = isText
    ? " по этим реквизитам"
    : type === "sbp"
      ? ` по номеру телефона в ${bank ?? "банке"}`
      : " на эту карту"
  return (
    <>
      <div class="requisites">
        <small>{caption}</small>
        <p class="lines">{details}</p>
        {holder && <span>Получатель: {holder}</span>}
        <div class="pair">
          <CopyButton label={`Скопировать ${what}`} text={requisitesToCopy(to)} />
          <CopyButton label="Скопировать сумму" text={amountToCopy(order.pay_total_rub)} />
        </div>
      </div>
      <p>
        Переведите <b>ровно {fmtRubExact(order.pay_total_rub)}</b>
        {where}. Комментарий к переводу не пишите, если в условиях не сказано иное.
      </p>
    </>
  )
}

/**
 * Shown for a paid order without a moderator. can.dispute is asked before can.ask_shop, so when
 * both are set the person gets the form for a dispute; with neither, the text names the time to
 * wait and what comes after it.
 */
const Waits = ({ order }: { order: PayOrder }) => {
  const { can, dispute_mode } = order
  // Needs state.view to be filled: the ! only quiets the compiler, and a null view would throw
  // here.
  const { confirm_window_min } = state.view!.rules
  const next = dispute_mode === "merchant" ? "обратитесь в магазин" : "здесь появится кнопка спора"
  return (
    <>
      <span class="chip amber">Ждём подтверждения получателя</span>
      {can.dispute ? (
        <>
          <p>Получатель не подтвердил вовремя. Если деньги ушли — откройте спор и приложите чек в чате.</p>
          <TextField of="note" placeholder="Что случилось" max={2000} rows={2} />
          <button type="button" class="button" onClick={() => void dispute()}>
            Открыть спор
          </button>
        </>
      ) : can.ask_shop ? (
        <p>
          Получатель не подтвердил вовремя. Если деньги ушли — обратитесь в магазин: проверку платежа откроет он. Чек
          приложите в чате ниже.
        </p>
      ) : (
        <p>
          Обычно это несколько минут. Если получатель не подтвердит за {confirm_window_min} мин, {next}. Приложите чек в
          чате ниже — это ускорит проверку.
        </p>
      )}
      <button type="button" class="link" onClick={() => void admit()}>
        Я не переводил — отменить
      </button>
    </>
  )
}

/**
 * Covers a dispute and also an order to which a moderator was invited without one, so the red chip
 * depends on the status.
 */
const Moderated = ({ order }: { order: PayOrder }) => (
  <>
    {order.status === "disputed" && <span class="chip red">Спор</span>}
    <p>
      {order.mod_invited
        ? "Ждём модератора — он прочитает переписку и решит. Время не идёт."
        : "Спор решает модератор, время не идёт."}{" "}
      Приложите чек перевода в чате ниже. Сумма у получателя зарезервирована до решения. Если вы не переводили деньги —
      «Я не переводил».
    </p>
    {order.can.admit && (
      <button type="button" class="link" onClick={() => void admit()}>
        Я не переводил — закрыть спор
      </button>
    )}
  </>
)

/**
 * An order awaiting payment shows the countdown and the requisites; with a moderator invited it
 * shows only the destination, and Moderated above the buttons. A paid order without a moderator
 * gets Waits, and a disputed one gets Moderated at the end of the card. The chat stands below in
 * all these cases.
 */
export function Transfer({ order }: { order: PayOrder }) {
  const { busy, marking } = state
  const { requisites: to, mod_invited } = order
  // While the mark is on its way the status may still be awaiting_payment. Leaving marking out of
  // the unpaid state takes the requisites and both buttons away at once, so nobody is led to
  // transfer twice or to cancel after paying.
  const isUnpaid = order.status === "awaiting_payment" && !marking
  const isModerated = order.status === "disputed" || mod_invited
  // Terms of nothing but spaces become an empty string, and the paragraph below is left out.
  const terms = order.operator?.terms.trim()
  return (
    <>
      <section class="card">
        {isUnpaid && !isModerated ? (
          <>
            <TimeLeft until={order.expires_at} />
            {to && <Requisites order={order} to={to} />}
          </>
        ) : (
          <>
            <p class="row">
              <span>Куда</span> <b>{to && destination(to)}</b>
            </p>
            {!isUnpaid && <p class="hint">Повторно переводить не нужно.</p>}
          </>
        )}
        {marking && <p role="status">Отмечаем оплату. Если связи нет, отметка уйдёт сама, как только она появится.</p>}
        {isUnpaid && isModerated && <Moderated order={order} />}
        {isUnpaid && (
          <>
            <button type="button" class="button" disabled={busy} onClick={() => void confirmPaid(order)}>
              Я перевёл деньги
            </button>
            <p class="hint">Нажмите, только когда перевод уже отправлен из вашего банка.</p>
          </>
        )}
        {terms && (
          <p class="lines">
            <b>Условия получателя:</b> {terms}
          </p>
        )}
        {isUnpaid && (
          <button type="button" class="link" disabled={busy} onClick={() => void cancel()}>
            Отменить — я не переводил
          </button>
        )}
        {order.status === "paid" && !isModerated && <Waits order={order} />}
        {!isUnpaid && !marking && isModerated && <Moderated order={order} />}
      </section>
      <Chat />
    </>
  )
}
