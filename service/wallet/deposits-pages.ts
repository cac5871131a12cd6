import { randomUUID } from "node:crypto"
import { html } from "hono/html"
import type { TonDepositInfo } from "../../contract/deposits.ts"
import { notFound } from "../base/failure.ts"
import { backTo, page } from "../base/pages.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { give, MILLION, readAmount } from "../people/balances.ts"
import { creditDeposit, depositTable } from "./deposits-store.ts"

/** Nobody's: what is sent here for real would be lost. */
const TON_ADDRESS = "UQ-local-service-never-send-any-real-money-here-"
const FIRST_CODE = 100_000

const inRubles = (rub: number) => `${rub.toLocaleString("ru-RU")} ₽`

/**
 * Plays the bank's app and the TON network: whoever opens a payment's link pays with one press. Under "/api/" the
 * service worker leaves it alone.
 */
export function payPages(app: Service) {
  const { http, accounts, state, clock } = app
  const findDeposit = (code: string | undefined) => {
    const deposit = depositTable(app).find(({ pay_code, step }) => pay_code === code && step === "link")
    if (!deposit) throw notFound("Платёж не найден")
    return deposit
  }

  http.open.get("/api/pay/sbp/:code", ({ params }) => {
    const { rub, end } = findDeposit(params.code)
    const amount = inRubles(rub)
    if (end === "paid") return page("Оплачено", html`<h1>Оплачено ✓</h1><p>${amount}</p>`)
    return page(
      "Оплата по СБП",
      html`<p>Банк для проб: настоящих денег здесь нет</p>
        <h1>${amount}</h1>
        <form method="post" enctype="multipart/form-data"><button class="button">Оплатить</button></form>`,
    )
  })
  http.open.post("/api/pay/sbp/:code", ({ params }) => {
    creditDeposit(app, findDeposit(params.code))
    return backTo(params.code!)
  })

  const transfers = state.table<{ id: string; sum: number; at: number }>("ton_transfers")
  const ownerOf = (code: string | undefined) => {
    const user = accounts.users.get(Number(code) - FIRST_CODE)
    if (!user) throw notFound("Такого кода нет")
    return user
  }
  http.get("/api/vlm/deposit/ton", ({ user, origin }): TonDepositInfo => {
    const code = String(FIRST_CODE + user.id)
    const link = `${origin}/api/pay/ton/${code}`
    return { enabled: true, address: TON_ADDRESS, code, link, min_usdt: RULES.deposit.ton_min }
  })
  http.open.get("/api/pay/ton/:code", ({ params, query }) => {
    ownerOf(params.code)
    const sent = transfers.get(query.sent ?? "")
    if (sent) return page("Отправлено", html`<h1>Отправлено ✓</h1><p>${sent.sum / MILLION} USDT</p>`)
    return page(
      "Перевод USDT",
      html`<p>Кошелёк для проб: настоящих денег здесь нет</p>
        <h1>Код ${params.code}</h1>
        <form method="post" enctype="multipart/form-data">
          <input type="hidden" name="transfer" value="${randomUUID()}" />
          <input name="usdt" type="number" min="${RULES.deposit.ton_min}" max="100000" step="any" value="50" aria-label="USDT" />
          <button class="button">Отправить USDT</button>
        </form>`,
    )
  })
  http.open.post("/api/pay/ton/:code", ({ params, form }) => {
    const user = ownerOf(params.code)
    const id = String(form?.get("transfer") ?? "")
    const sum = readAmount(Number(form?.get("usdt")))
    if (!id || !(sum >= RULES.deposit.ton_min * MILLION)) throw notFound("Слишком маленькая сумма")
    if (!transfers.get(id)) {
      transfers.put({ id, sum, at: clock.now() })
      give(app, user.id, { sum, type: "deposit", note: "USDT в сети TON" }, { cashable: true })
    }
    return backTo(`${params.code}?sent=${id}`)
  })
}
