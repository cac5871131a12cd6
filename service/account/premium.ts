/*
 * Tells people how their premium stands and sells them more months of it. A purchase finds the
 * term, compares the price with the one the buyer expects, takes the money and only then moves the
 * end date. The reply is the same status that the plain request gives, built from the updated
 * record.
 */
import { PREMIUM_TERMS, premiumPrice } from "../../client/src/wallet/shared/premium-price.ts"
import type { DisguisedAppsReply, PremiumStatus } from "../../contract/premium.ts"
import type { UserRecord } from "../base/accounts.ts"
import { serverTime, timeMs } from "../base/clock.ts"
import { badInput, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, MILLION, take } from "../people/balances.ts"

const MONTH_PRICE = 4.99
const PERKS = [
  "Звёздочка у имени",
  "Без рекламы",
  "Файлы до 500 МБ",
  "Тревожный PIN и маскировка приложения",
  "Скидка 50% на комиссию гаранта",
]

export function premium(app: Service) {
  const { http, accounts, clock } = app

  // Staff count as active without any end date, so until may be null while active is true.
  const statusOf = (user: UserRecord): PremiumStatus => ({
    active: user.staff === true || accounts.isPremium(user),
    until: user.premium_until ?? null,
    staff: user.staff === true,
    price_vlm_month: MONTH_PRICE,
    perks: PERKS,
  })
  http.get("/api/vlm/premium", ({ user }) => statusOf(user))

  http.post("/api/vlm/premium", ({ user, body }): PremiumStatus => {
    const term = PREMIUM_TERMS.find(({ months }) => months === body.months)
    if (!term) throw badInput("Premium покупается на 1, 3 или 12 месяцев")
    if (user.staff) throw badInput("Premium уже включён навсегда")
    const note = `${term.months} мес.`
    // Balances are reckoned in whole millionths: a price of 4.99 becomes 4990000, and rounding
    // removes what floating point leaves over.
    const sum = Math.round(premiumPrice(MONTH_PRICE, term.months) * MILLION)
    checkPrice(sum, body.expected_price)
    take(app, user.id, { sum, type: "premium", note })
    // Months bought early are added to the end of the paid time, not to today. Paid until 10
    // November, three more months lead to 10 February of the next year.
    const paidUntil = accounts.isPremium(user) ? timeMs(user.premium_until!) : clock.now()
    const until = new Date(paidUntil)
    until.setUTCMonth(until.getUTCMonth() + term.months)
    accounts.users.put(Object.assign(user, { premium_until: serverTime(until.getTime()) }))
    return statusOf(user)
  })

  // The disguised apps are not published here.
  http.get("/api/vlm/premium/apk", (): DisguisedAppsReply => ({ skins: { calculator: false, notes: false } }))
  http.get("/api/vlm/premium/apk-link", () => {
    throw notFound("Файл ещё не выложен")
  })
}
