/** @jsxImportSource hono/jsx/dom */

import { render, useLayoutEffect, useState } from "hono/jsx/dom"
import { isActiveOrder } from "../../client/src/exchange/order-texts.ts"
import { fmtRubExact } from "../../client/src/wallet/shared/money.ts"
import type { PayOrder } from "../../contract/pay.ts"
import { Chat } from "./chat.tsx"
import { CodePanel, Recipients, Terms } from "./choice.tsx"
import { CopyButton } from "./copy-button.tsx"
import { ask, Dialogs, isEmbedded, ownAddress } from "./dialogs.tsx"
import { safeLink } from "./formats.ts"
import { act, msUntil, state, watch } from "./order.ts"
import { TextField } from "./text-field.tsx"
import { clearText } from "./texts.ts"
import { dispute, Transfer } from "./transfer.tsx"

const STEPS = ["Получатель", "Перевод", "Проверка"]
/**
 * Steps count from 1. "completed" is 4, one past the last step, so that all three get their tick.
 * A status without an entry gives undefined, and `Content` then draws no steps at all.
 */
const STEP_OF: Partial<Record<PayOrder["status"], number>> = {
  created: 1,
  awaiting_payment: 2,
  paid: 3,
  disputed: 3,
  completed: 4,
}

function Steps({ at }: { at: number }) {
  return (
    <ol class="steps">
      {STEPS.map((name, index) => {
        // `index` counts from 0 and `at` from 1. With `at` 2, "Получатель" is passed (1 < 2),
        // "Перевод" is the current step (2 === 2) and "Проверка" still shows its number 3.
        const isPassed = index + 1 < at
        return (
          <li key={name} class={isPassed ? "passed" : ""} aria-current={index + 1 === at ? "step" : undefined}>
            <span>{isPassed ? "✓" : index + 1}</span> {name}
          </li>
        )
      })}
    </ol>
  )
}

/**
 * Shows the total to transfer as the main sum when money is being asked for or has been sent;
 * otherwise the order's own sum leads and the total follows only if it differs.
 */
function Amount({ order }: { order: PayOrder }) {
  const { status, amount_rub, pay_total_rub, percent, description } = order
  // `state.marking` counts as sent, so the wording changes as soon as the customer reports the
  // transfer, while `markPaid` is still repeating the request.
  const isSent = status === "paid" || status === "disputed" || state.marking
  // Nobody is asked for money while a moderator decides, or on a device that doesn't know where to.
  const isAsked = status === "awaiting_payment" && !order.mod_invited && !state.view!.needs_code
  const about = description && ` · ${description}`
  if (isSent || isAsked) {
    return (
      <section class="card amount">
        <span>{isSent ? "Вы перевели" : "Переведите ровно"}</span>
        <strong>{fmtRubExact(pay_total_rub)}</strong>
        <span>
          заказ {fmtRubExact(amount_rub)}
          {percent !== 0 && ` + ${percent.toLocaleString("ru-RU")}% получателю`}
          {about}
        </span>
      </section>
    )
  }
  // Besides created, completed and ended orders, this also serves "awaiting_payment" when a
  // moderator is invited or the device needs a code: the label is then "Заказ", without a request
  // to pay.
  return (
    <section class="card amount">
      <span>
        {status === "created" ? "К оплате" : "Заказ"}
        {about}
      </span>
      <strong>{fmtRubExact(amount_rub)}</strong>
      {pay_total_rub !== amount_rub && (
        <span>
          {status === "completed" ? "Переведено" : "С процентом получателя"}: <b>{fmtRubExact(pay_total_rub)}</b>
        </span>
      )}
    </section>
  )
}

/**
 * Renders nothing when `safeLink` gives null, which covers a missing or unparsable address. `_top`
 * makes the link replace the whole shop page instead of loading inside its frame.
 */
function BackToShop({ order, look }: { order: PayOrder; look: string }) {
  const link = safeLink(order.return_url)
  return (
    link && (
      <a class={look} href={link} target="_top" rel="noopener">
        Вернуться в магазин
      </a>
    )
  )
}

function Completed({ order }: { order: PayOrder }) {
  return (
    <>
      <section class="card end">
        <span class="sign green">✓</span>
        <h2>Оплата прошла</h2>
        <p>Магазин получил оплату. Можно вернуться к заказу.</p>
        <BackToShop order={order} look="button" />
      </section>
      {state.messages.length > 0 && <Chat />}
    </>
  )
}

/**
 * A null note means the dialog was called off. The kept words are cleared only after `act` returns
 * true; if it fails, or another action is still busy, they are there again when the dialog is
 * reopened.
 */
async function appeal() {
  const note = await ask({ text: "Почему решение неверное?", confirm: "Отправить", wantsText: true })
  if (note !== null && (await act("/appeal", { note }))) clearText("appeal")
}

/**
 * Drawn for each status `Panel` doesn't list, so expiry is just one case here. Without
 * `appeal_until`, `msUntil` gives NaN, and NaN > 0 is false: the chat then depends on the right to
 * appeal or dispute.
 */
function Ended({ order }: { order: PayOrder }) {
  const { status, can, resolution_note, decided_by } = order
  const isExpired = status === "expired"
  // Who has appealed still shows receipts there, and reads what a moderator says.
  const isReviewed = msUntil(order.appeal_until) > 0
  // The first match wins: a written resolution note, then expiry, then a moderator's decision, and
  // last the plain cancellation text.
  const reason =
    resolution_note ||
    (isExpired
      ? "Время на перевод закончилось."
      : decided_by === "moderator"
        ? "Модератор проверил перевод и не подтвердил оплату."
        : "Оплата отменена, деньги не списываются.")
  return (
    <>
      <section class="card end">
        <span class="sign">×</span>
        <h2>{isExpired ? "Время вышло" : "Оплата отменена"}</h2>
        <p>{reason}</p>
        {can.dispute && (
          <>
            <p>Если вы перевели деньги после окончания времени — откройте спор, приложите чек.</p>
            <TextField of="note" placeholder="Когда и сколько перевели" max={2000} rows={2} />
            <button type="button" class="button" onClick={() => void dispute()}>
              Я оплатил позже — открыть спор
            </button>
          </>
        )}
        {can.ask_shop && <p>Если вы перевели деньги — обратитесь в магазин: проверку платежа откроет он.</p>}
        {can.appeal && (
          <button type="button" class="button plain" onClick={() => void appeal()}>
            Обжаловать решение
          </button>
        )}
        <BackToShop order={order} look="button plain" />
      </section>
      {state.messages.length > 0 && (can.appeal || can.dispute || isReviewed) && <Chat />}
    </>
  )
}

/**
 * The code check comes before the status, so a device that needs a code gets `CodePanel` in
 * whatever state the order is. While the order is "created", `state.picked` decides between the
 * list of recipients and the terms of the chosen one.
 */
function Panel({ order }: { order: PayOrder }) {
  if (state.view!.needs_code) return <CodePanel />
  switch (order.status) {
    case "created":
      return state.picked ? <Terms operator={state.picked} /> : <Recipients />
    case "awaiting_payment":
    case "paid":
    case "disputed":
      return <Transfer order={order} />
    case "completed":
      return <Completed order={order} />
    default:
      return <Ended order={order} />
  }
}

function Content() {
  const { view, code, error, loadError } = state
  // An action's error hides a loading error, as there is room for one message.
  const trouble = error || loadError
  // Before the first successful load there is no order to draw. `load` plans another try after a
  // failure, so this error card gives way to the order once one succeeds.
  if (!view) {
    return trouble ? (
      <section class="card end" role="alert">
        <span class="sign">!</span>
        <b>{trouble}</b>
      </section>
    ) : (
      <div class="spinner" role="status" aria-label="Загрузка" />
    )
  }
  const { order } = view
  const step = STEP_OF[order.status]
  return (
    <>
      {step && <Steps at={step} />}
      {trouble && (
        <p class="trouble" role="alert">
          {trouble}
        </p>
      )}
      <Amount order={order} />
      <Panel order={order} />
      {code && isActiveOrder(order) && (
        <section class="card code">
          <p>Если продолжите оплату на другом устройстве, введите там код</p>
          <strong>{code}</strong>
          <p class="hint">Код показывается один раз — сохраните его.</p>
        </section>
      )}
      {!isEmbedded && order.status !== "completed" && (
        <section class="card">
          <p>Сохраните ссылку на эту страницу — по ней можно вернуться к оплате и спору.</p>
          <CopyButton label="Скопировать ссылку" text={ownAddress()} />
        </section>
      )}
    </>
  )
}

const PROMISE =
  "Вы переводите рубли получателю. Сумма у него зарезервирована за вами, пока вы платите, а магазин получает оплату только после подтверждения. "

function Page() {
  // `state` is a plain object outside the component, so changing it redraws nothing by itself.
  // `change` calls the watcher, which raises this otherwise unused counter and thereby forces a
  // render. `watch` returns the unsubscribing function, which the effect hands on as its cleanup.
  const [, draw] = useState(0)
  useLayoutEffect(() => watch(() => draw((count) => count + 1)), [])
  const status = state.view?.order.status
  // What is new stands at the top. Who types is not taken away from it.
  useLayoutEffect(() => {
    if (!document.activeElement?.matches("input, textarea")) scrollTo(0, 0)
  }, [status, state.picked?.user.id])
  // Until the order has loaded this is false, so the footer starts with the text about the
  // moderator.
  const isShopsMatter = state.view?.order.dispute_mode === "merchant"
  return (
    <>
      {!isEmbedded && (
        <header>
          <img class="lock" src="/pay/lock.svg" width="40" height="40" alt="" />
          <h1>Оплата заказа</h1>
          <small>Перевод по реквизитам</small>
        </header>
      )}
      <main>
        <Content />
      </main>
      {!isEmbedded && (
        <footer>
          {PROMISE}
          {isShopsMatter
            ? "Если что-то пойдёт не так — обратитесь в магазин."
            : "Не получилось — откройте спор здесь же: решает модератор, не магазин."}
        </footer>
      )}
      <Dialogs />
    </>
  )
}

export const showPage = (place: HTMLElement) => render(<Page />, place)
