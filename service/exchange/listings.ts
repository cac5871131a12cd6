import { isDeepStrictEqual } from "node:util"
import type { ListingReply, P2PListing, P2POverview, P2PStats, PayMethod } from "../../contract/p2p.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { balanceOf, frozenSums, MILLION, NOTHING, readAmount } from "../people/balances.ts"
import { RUB_PER_USDT } from "../wallet/rates.ts"
import { fillListing } from "./coins.ts"
import { dealCap, isOnLine, type ListingRecord, listingsTable, pings, statsOf } from "./listing-records.ts"
import { isActive, type OrderRecord, purchasesOf, salesOf } from "./order-records.ts"
import { EVIDENCE_MIN } from "./order-rules.ts"
import { orderFor } from "./order-views.ts"
import { referralOf } from "./referral-shares.ts"

const MIN_LISTING = 10
const MAX_METHODS = 10
const MONTH = 30 * DAY

const { late_hours, auto_dispute_min, overdue_strikes, ref_pct, ref_months, ...limits } = RULES.p2p
const STATS: P2PStats = { ...limits, min_listing: MIN_LISTING, evidence_min: EVIDENCE_MIN }

const frozenInDeals = (app: Service, userId: number) =>
  salesOf(app)(userId).reduce((sum, { held }) => sum + held.sum, 0)

function listingFor(app: Service, listing: ListingRecord): P2PListing {
  const { id, held, version, percent_bps, min_rub, max_rub, strikes, ...shown } = listing
  const stats = statsOf(app, id)
  return {
    ...shown,
    ...dealCap(stats),
    online_now: isOnLine(app, listing),
    sell_left: held.sum / MILLION,
    listing_hold: held.sum / MILLION,
    frozen: frozenInDeals(app, id) / MILLION,
    balance: balanceOf(app, id) / MILLION,
    percent: percent_bps / 100,
    min_fiat: min_rub,
    max_fiat: max_rub,
    stats: { deals: stats.deals },
  }
}

/** What a buyer agrees to. */
const termsOf = ({ percent_bps, terms, methods }: ListingRecord) => [
  percent_bps,
  terms,
  methods.map(({ id, ...method }) => method),
]

function wholeNumber(value: unknown, what: string, min: number, max: number): number {
  const number = typeof value === "number" ? value : Number.NaN
  if (!Number.isInteger(number) || number < min || number > max) throw badInput(`${what} — от ${min} до ${max}`)
  return number
}

export function listings(app: Service) {
  const { http, clock, state, sockets } = app
  const table = listingsTable(app)
  frozenSums(app).push((userId) => frozenInDeals(app, userId))

  const methodsOf = (value: unknown): ListingRecord["methods"] => {
    const methods: Partial<PayMethod>[] = Array.isArray(value) ? value.map((method) => method ?? {}) : []
    if (methods.length > MAX_METHODS) throw badInput(`Реквизитов — не больше ${MAX_METHODS}`)
    return methods.map((method) => ({
      id: Number(method.id) || state.nextId("p2p_methods"),
      type: method.type === "sbp" || method.type === "card" ? method.type : "text",
      bank: textOf(method.bank, "название реквизитов", 40, false),
      holder: textOf(method.holder, "получателя", 80, false),
      details: textOf(method.details, "реквизиты", 500),
      daily_limit_rub: Number(method.daily_limit_rub) > 0 ? Number(method.daily_limit_rub) : null,
    }))
  }

  /** The person's other pages show it too. */
  const changed = (listing: ListingRecord): ListingReply => {
    table.put(listing)
    sockets.sendTo(listing.id, "p2p:order", () => ({ id: 0 }))
    return { listing: listingFor(app, listing) }
  }
  const ownListing = ({ id }: UserRecord): ListingRecord => {
    const listing = table.get(id)
    if (!listing) throw new Failure(409, "Сначала выставьте объявление")
    return { ...listing }
  }
  const takeDown = (listing: ListingRecord) => {
    if (salesOf(app)(listing.id).some(isActive)) {
      throw new Failure(409, "Сначала завершите сделки и споры — тогда объявление можно снять")
    }
    fillListing(app, listing, 0)
    listing.listed = false
  }

  const shown = (orders: OrderRecord[], userId: number) => orders.map((order) => orderFor(app, order, userId)).reverse()

  http.get("/api/p2p", ({ user, origin }): P2POverview => {
    const listing = table.get(user.id)
    const sales = salesOf(app)(user.id)
    const since = clock.stamp(-MONTH)
    const recent = sales.filter(({ status, closed_at }) => status === "completed" && closed_at! > since)
    const earned = recent.reduce((sum, order) => sum + order.pay_total_rub - order.amount_rub, 0)
    return {
      orders: shown(sales, user.id),
      buys: shown(purchasesOf(app)(user.id), user.id),
      listing: listing ? listingFor(app, listing) : null,
      stats: { ...STATS, traders_online: table.filter((listing) => isOnLine(app, listing)).length },
      kpi: { d30: { completed: recent.length, earned_rub: Math.round(earned * 100) / 100 } },
      rub_per_usdt: RUB_PER_USDT,
      referral: referralOf(app, user, origin),
    }
  })

  http.post("/api/p2p/listing", ({ user, body }): ListingReply => {
    const old = table.get(user.id)
    const asked = readAmount(body.amount)
    if (!(asked >= 0)) throw badInput("Непонятная сумма")
    const { max_markup_pct, max_deal_rub } = RULES.p2p
    const percent_bps = wholeNumber(body.percent_bps, "Процент в сотых долях", 0, max_markup_pct * 100)
    const min_rub = wholeNumber(body.min_rub, "Сумма сделки в рублях", 1, max_deal_rub)
    const max_rub = wholeNumber(body.max_rub, "Наибольшая сумма сделки в рублях", min_rub, max_deal_rub)
    const terms = textOf(body.terms, "условия", 1500, false)
    const about = textOf(body.about, "текст о себе", 1500, false)
    const methods = methodsOf(body.methods)

    const listing: ListingRecord = {
      ...(old ?? {
        id: user.id,
        held: NOTHING,
        listed: false,
        online: false,
        status: "active",
        version: 0,
        strikes: 0,
      }),
      percent_bps,
      min_rub,
      max_rub,
      terms,
      about,
      methods,
    }
    // Who has read these terms still agrees to them when there are only more coins, or fewer.
    if (!isDeepStrictEqual(old && termsOf(old), termsOf(listing))) listing.version++
    // Some may have been sold since the form was opened: who changes nothing about the amount lists no more of it.
    const sum = body.sell_left === body.amount ? listing.held.sum : asked
    if (sum > 0) {
      if (listing.status !== "active") throw forbidden("Объявление отключено модератором")
      if (methods.length === 0) throw badInput("Добавьте реквизиты: покупатель должен знать, куда переводить")
      if (sum < MIN_LISTING * MILLION && sum !== listing.held.sum) {
        throw badInput(`Выставить можно от ${MIN_LISTING} USDT VLM`)
      }
      fillListing(app, listing, sum)
      if (!listing.listed) Object.assign(listing, { listed: true, online: true, strikes: 0 })
    } else if (listing.held.sum > 0 || !salesOf(app)(user.id).some(isActive)) takeDown(listing)
    return changed(listing)
  })

  http.post("/api/p2p/listing/close", ({ user }): ListingReply => {
    const listing = ownListing(user)
    takeDown(listing)
    return changed(listing)
  })

  http.post("/api/p2p/listing/online", ({ user, body }): ListingReply => {
    const listing = ownListing(user)
    if (!listing.listed || listing.status !== "active") throw new Failure(409, "Сначала выставьте объявление")
    return changed({ ...listing, online: body.online === true, strikes: 0 })
  })

  http.post("/api/p2p/ping", ({ user }) => void pings(app).set(user.id, clock.now()))
}
