import type { BuyReply, OffersReply, OperatorOffer } from "../../contract/p2p.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { MILLION } from "../people/balances.ts"
import { RUB_PER_USDT } from "../wallet/rates.ts"
import { NOTHING } from "./coins.ts"
import { dealCap, isOnLine, type ListingRecord, listingsTable, methodFor, priceOf, statsOf } from "./listing-records.ts"
import { blockedBuyers, type OrderRecord } from "./order-records.ts"
import { takeSeller } from "./orders.ts"

const MIN_RUB = 100

/** The method to pay such an amount by, when this seller can serve it now. */
function servedBy(app: Service, listing: ListingRecord, amountRub: number) {
  const { sum, amount_rub, pay_total_rub } = priceOf(listing, amountRub)
  const most = Math.min(listing.max_rub, dealCap(statsOf(app, listing.id)).deal_cap_rub)
  if (!isOnLine(app, listing) || amount_rub < listing.min_rub || amount_rub > most) return undefined
  return listing.held.sum >= sum ? methodFor(app, listing, pay_total_rub) : undefined
}

function offerFor(app: Service, listing: ListingRecord, readerId: number): OperatorOffer {
  const stats = statsOf(app, listing.id)
  return {
    user: personOf(app, readerId, listing.id),
    version: listing.version,
    online: isOnLine(app, listing),
    new: stats.deals < RULES.p2p.new_operator_deals,
    stats,
    banks: listing.methods.map(({ type, bank }) => ({ type, bank })),
    percent: listing.percent_bps / 100,
    terms: listing.terms,
  }
}

export function buying(app: Service) {
  const { http, clock, state } = app
  const table = listingsTable(app)

  /** The cheapest first, among equals the one with more deals. */
  const sellersFor = (user: UserRecord, isWanted: (listing: ListingRecord) => unknown) =>
    table
      .filter((listing) => listing.id !== user.id && isOnLine(app, listing) && Boolean(isWanted(listing)))
      .sort((a, b) => a.percent_bps - b.percent_bps || statsOf(app, b.id).deals - statsOf(app, a.id).deals)

  http.get(
    "/api/p2p/book",
    ({ user }): OffersReply => ({
      rub_per_usdt: RUB_PER_USDT,
      operators: sellersFor(user, ({ held }) => held.sum > 0).map((listing) => ({
        ...offerFor(app, listing, user.id),
        price_rub: RUB_PER_USDT * (1 + listing.percent_bps / 10_000),
        available: listing.held.sum / MILLION,
      })),
    }),
  )

  http.get("/api/p2p/operators", ({ user, query }): OffersReply => {
    const amount = Number(query.amount_rub)
    if (!(amount >= MIN_RUB)) throw badInput(`Сумма — от ${MIN_RUB} ₽`)
    return {
      rub_per_usdt: RUB_PER_USDT,
      operators: sellersFor(user, (listing) => servedBy(app, listing, amount)).map((listing) => ({
        ...offerFor(app, listing, user.id),
        total_rub: priceOf(listing, amount).pay_total_rub,
      })),
    }
  })

  http.post("/api/p2p/buy", ({ user, body }): BuyReply => {
    const amount = typeof body.amount_rub === "number" ? body.amount_rub : Number.NaN
    if (!(amount >= MIN_RUB && amount <= RULES.p2p.max_deal_rub)) {
      throw badInput(`Сумма одной сделки — от ${MIN_RUB} до ${RULES.p2p.max_deal_rub} ₽`)
    }
    if (blockedBuyers(app).get(user.id)) throw forbidden("Модератор закрыл вам покупки в P2P")
    if (body.terms !== true) throw badInput("Сначала согласитесь с условиями продавца")
    const payer = {
      name: textOf(body.payer_name, "имя отправителя", 80, false) || undefined,
      bank: textOf(body.payer_bank, "банк", 60, false) || undefined,
    }
    const listing = table.get(Number(body.operator_id))
    if (!listing || listing.id === user.id) throw badInput("Такого продавца нет")
    const method = servedBy(app, listing, amount)
    if (!method) throw new Failure(409, "Продавец уже не может принять эту сумму — выберите другого", "OFFER_GONE")
    if (body.version !== listing.version) {
      throw new Failure(409, "Продавец изменил условия — прочитайте их ещё раз", "OFFER_CHANGED")
    }
    const { id: method_id, daily_limit_rub, ...requisites } = method
    const { amount_rub, sum, pay_total_rub } = priceOf(listing, amount)
    const at = clock.stamp()
    const order: OrderRecord = {
      id: state.nextId("p2p_orders"),
      ...{ kind: "buy", status: "created", buyer_id: user.id, seller_id: 0, held: NOTHING, seen: {} },
      ...{ amount_rub, sum, pay_total_rub, rub_per_usdt: RUB_PER_USDT, percent: 0, terms: "" },
      ...{ created_at: at, updated_at: at },
    }
    takeSeller(app, order, {
      ...{ seller_id: listing.id, sum, pay_total_rub, percent: listing.percent_bps / 100 },
      ...{ terms: listing.terms, requisites, method_id, payer },
    })
    return { order: { id: order.id } }
  })
}
