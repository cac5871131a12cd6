/** @jsxImportSource hono/jsx/dom */

import { sellerFigures, waysToPay } from "../../client/src/exchange/order-texts.ts"
import { fmtRubExact } from "../../client/src/wallet/shared/money.ts"
import type { PayOperator } from "../../contract/pay.ts"
import { initial } from "./formats.ts"
import { device } from "./memory.ts"
import { accept, act, change, pick, state } from "./order.ts"
import { TextField } from "./text-field.tsx"
import { clearText, texts } from "./texts.ts"

/**
 * One offer as a single button. A press only picks the recipient; the order is accepted later, in
 * Terms, after the customer has agreed.
 */
function Recipient({ operator }: { operator: PayOperator }) {
  // The sum is shown as it comes: the percent is already part of it, and nothing is added here.
  // The Russian format turns 2.5 into "2,5".
  const { user, total_rub, percent, banks } = operator
  return (
    <button type="button" class="recipient" onClick={() => pick(operator)}>
      <span class="initial" aria-hidden="true">
        {initial(user)}
      </span>
      <span class="about">
        <b>
          @{user.username} {operator.new && <i class="chip">новый</i>}
        </b>
        <small>{sellerFigures(operator)}</small>
        <small>{waysToPay(banks)}</small>
      </span>
      <span class="price">
        <b>{fmtRubExact(total_rub)}</b>
        <small>в т. ч. {percent.toLocaleString("ru-RU")}% получателю</small>
      </span>
    </button>
  )
}

/**
 * Draws the operators in the order they have in the view. The hint promises the best offer on top,
 * so the list has to come sorted that way.
 */
export function Recipients() {
  const { operators } = state.view!
  return (
    <section class="card">
      <h2>Кому перевести</h2>
      <p class="hint">
        Вы переводите рубли получателю по его реквизитам, а он проводит оплату в магазин. Сверху — самый выгодный.
        Нажмите на получателя.
      </p>
      {operators.length === 0 && (
        <p>
          Сейчас нет свободных получателей на эту сумму. Попробуйте через минуту или выберите в магазине другой способ
          оплаты.
        </p>
      )}
      {operators.map((operator) => (
        <Recipient key={operator.user.id} operator={operator} />
      ))}
    </section>
  )
}

/**
 * The step between picking a recipient and seeing the details for the transfer. The button waits
 * for the consent and for any running request, but not for the name and the bank, which are
 * optional. Terms made of spaces alone count as none. Calling pick without an operator is the way
 * back to the list.
 */
export function Terms({ operator }: { operator: PayOperator }) {
  // The consent is kept in the shared state, not in this component, and the checkbox writes the
  // opposite of the value drawn last.
  const { agreed, busy, view } = state
  return (
    <section class="card">
      <h2>Условия получателя @{operator.user.username}</h2>
      <p class="lines">{operator.terms.trim() || "Получатель не указал особых условий."}</p>
      <TextField
        of="payer_name"
        label="Имя отправителя, как в вашем банке — необязательно"
        placeholder="Иван П."
        max={80}
      />
      <TextField of="payer_bank" label="Ваш банк — необязательно" placeholder="Сбер, Т-Банк…" max={60} />
      <label class="consent">
        <input type="checkbox" checked={agreed} onClick={() => change({ agreed: !agreed })} />Я прочитал условия и
        согласен
      </label>
      <p class="hint">
        После согласия сумма у получателя резервируется за вами и появятся реквизиты. На перевод —{" "}
        {view!.rules.pay_window_min} мин.
      </p>
      <button type="button" class="button" disabled={!agreed || busy} onClick={() => void accept(operator)}>
        Показать реквизиты · {fmtRubExact(operator.total_rub)}
      </button>
      <button type="button" class="link" onClick={() => pick()}>
        Выбрать другого получателя
      </button>
    </section>
  )
}

/**
 * Takes over an order begun elsewhere: the code shown there is sent together with this browser's
 * device.
 */
export function CodePanel() {
  const claim = async () => {
    // The field is emptied only after a success. After a refusal the code stays, and a mistyped
    // digit can be corrected.
    if (await act("/claim", { code: texts.code.trim(), device })) clearText("code")
  }
  return (
    <section class="card">
      <h2>Оплата начата на другом устройстве</h2>
      <p>Введите 6-значный код, который показывался при выборе получателя.</p>
      <TextField of="code" placeholder="Код" max={6} numeric />
      <button type="button" class="button" disabled={state.busy} onClick={() => void claim()}>
        Продолжить
      </button>
    </section>
  )
}
