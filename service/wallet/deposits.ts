import { randomBytes } from "node:crypto"
import type { DepositQuote, RubDepositReply, RubDepositsReply } from "../../contract/deposits.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { MILLION, readAmount } from "../people/balances.ts"
import { depositTable, depositView, methodOf, moveDeposit, ownDeposit, rublesFor, sumFor } from "./deposits-store.ts"
import { RUB_PER_USDT } from "./rates.ts"

const MOST_OPEN = 3
const CARD_MS = 10 * 60_000
const SBP_MS = 15 * 60_000
const SHOWN_MS = DAY

const depositsOfUser = shared((app) => depositTable(app).index(({ user_id }) => user_id))

/** Top-ups with roubles, by card and by SBP. */
export function deposits(app: Service) {
  const { http, clock, state } = app
  const table = depositTable(app)
  clock.everySecond(() => {
    for (const deposit of table.values()) moveDeposit(app, deposit)
  })

  http.get("/api/vlm/deposit/rub/quote", ({ query }): DepositQuote => {
    const { key, markup_pct, min_rub = 0, max_rub } = methodOf(query.method)
    const typed = readAmount(Number(query.vlm ?? query.rub))
    if (!(typed >= 0)) throw badInput("Введите сумму")
    const rub = query.vlm === undefined ? Math.round(typed / MILLION) : rublesFor(key, typed)
    return {
      enabled: true,
      rub,
      vlm: (query.vlm === undefined ? sumFor(key, rub) : typed) / MILLION,
      rate: RUB_PER_USDT,
      markup_pct,
      min_rub,
      max_rub,
      min_vlm: Math.ceil(sumFor(key, min_rub) / 10_000) / 100,
    }
  })

  http.get("/api/vlm/deposit/rub", ({ user, origin }): RubDepositsReply => {
    const own = depositsOfUser(app)(user.id).reverse()
    const shown = own.filter(({ end, expires_at }) => !end || expires_at + SHOWN_MS > clock.now())
    return {
      deposits: shown.map((deposit) => depositView(app, deposit, origin)),
      open: own.filter(({ end }) => !end).length,
      max_open: MOST_OPEN,
    }
  })

  http.post(
    "/api/vlm/deposit/rub",
    ({ user, body, origin }): RubDepositReply => {
      const { key, phone: asksPhone, min_rub = 0, max_rub = 0 } = methodOf(body.method)
      const sum = readAmount(body.vlm)
      const rub = rublesFor(key, sum)
      if (!(rub >= min_rub && rub <= max_rub)) throw badInput(`Можно от ${min_rub} до ${max_rub} ₽ за раз`)
      const phone = asksPhone ? String(body.phone ?? "") : undefined
      if (phone !== undefined && !/^79\d{9}$/.test(phone.replace(/\D/g, ""))) throw badInput("Введите номер телефона")
      if (depositsOfUser(app)(user.id).filter(({ end }) => !end).length >= MOST_OPEN)
        throw new Failure(409, `Одновременно можно вести не больше ${MOST_OPEN} заявок`, "TOO_MANY")
      const isCard = key === "cardpay"
      const deposit = table.put({
        id: state.nextId("rub_deposits"),
        user_id: user.id,
        method: key,
        sum,
        rub,
        phone,
        // Long, as the links of some banks are: not every QR code has room for them.
        pay_code: randomBytes(150).toString("base64url"),
        step: isCard ? "card" : "making",
        step_at: clock.now(),
        expires_at: clock.now() + (isCard ? CARD_MS : SBP_MS),
        codes: 0,
      })
      return { deposit: depositView(app, deposit, origin) }
    },
    { hasEnded: ({ deposit }: RubDepositReply) => !["paid", undefined].includes(table.get(deposit.id)?.end) },
  )

  http.get(
    "/api/vlm/deposit/rub/:id",
    ({ user, params, origin }): RubDepositReply => ({
      deposit: depositView(app, ownDeposit(app, user.id, params.id), origin),
    }),
  )
}
