import type { P2PListing, PayMethod } from "../../contract/p2p.ts"
import { DAY } from "../base/clock.ts"
import { RULES } from "../base/rules.ts"
import { type Service, shared } from "../base/service.ts"
import { type Held, MILLION } from "../people/balances.ts"
import { RUB_PER_USDT } from "../wallet/rates.ts"
import { salesOf } from "./order-records.ts"

export interface ListingRecord extends Pick<P2PListing, "listed" | "online" | "status" | "terms" | "about"> {
  /** The seller's user id. */
  id: number
  /** For sale; what is in deals lies with them. */
  held: Held
  version: number
  /** Hundredths of a percent. */
  percent_bps: number
  min_rub: number
  max_rub: number
  methods: (PayMethod & { id: number })[]
  /** Deals in a row that the seller has not confirmed in time. */
  strikes: number
}

export const listingsTable = ({ state }: Pick<Service, "state">) => state.table<ListingRecord>("p2p_listings")

const PING_MS = 150_000
/** When a seller's app last told that somebody is there; milliseconds. */
export const pings = shared(() => new Map<number, number>())

/** Buyers see them. */
export function isOnLine(app: Service, { id, listed, online, status }: ListingRecord): boolean {
  if (!listed || !online || status !== "active" || !app.accounts.users.get(id)) return false
  return app.sockets.isOnline(id) || (pings(app).get(id) ?? 0) + PING_MS > app.clock.now()
}

export interface SellerStats {
  deals: number
  success_pct?: number
  avg_confirm_min?: number
  disputes_lost: number
}

const average = (values: number[]) => Math.round(values.reduce((sum, value) => sum + value, 0) / values.length)
const minutesBetween = (from: string, to: string) => (Date.parse(to) - Date.parse(from)) / 60_000

export function statsOf(app: Service, sellerId: number): SellerStats {
  // Counts deals that were confirmed before the buyer marked the payment, but none that nobody has paid.
  const closed = salesOf(app)(sellerId).filter(
    ({ paid_at, status, closed_at }) => closed_at && (paid_at || status === "completed"),
  )
  const completed = closed.filter(({ status }) => status === "completed")
  const marked = completed.filter(({ paid_at }) => paid_at)
  const good = closed.filter(({ overdue, lost_by }) => !overdue && lost_by !== "operator")
  return {
    deals: completed.length,
    ...(closed.length > 0 && { success_pct: Math.round((100 * good.length) / closed.length) }),
    ...(marked.length > 0 && {
      avg_confirm_min: average(marked.map(({ paid_at, closed_at }) => minutesBetween(paid_at!, closed_at!))),
    }),
    disputes_lost: closed.filter(({ lost_by }) => lost_by === "operator").length,
  }
}

type Step = { max_rub: number; deals?: number; success_pct?: number }

/** What a seller may take for one deal, and what comes next. */
export function dealCap({ deals, success_pct = 100 }: Pick<SellerStats, "deals" | "success_pct">) {
  const ladder: Step[] = RULES.p2p.deal_ladder
  const isReached = (step: Step) => (step.deals ?? 0) <= deals && (step.success_pct ?? 0) <= success_pct
  const at = ladder.findLastIndex(isReached)
  const next = ladder[at + 1]
  return {
    deal_cap_rub: ladder[at]!.max_rub,
    next_tier: next && { ...next, deals_left: Math.max(0, (next.deals ?? 0) - deals) },
  }
}

const kopecks = (rub: number) => Math.round(rub * 100) / 100

/** What so many roubles buy, and what this seller asks for it. */
export const priceOf = ({ percent_bps }: Pick<ListingRecord, "percent_bps">, amountRub: number) => ({
  amount_rub: kopecks(amountRub),
  sum: Math.round((kopecks(amountRub) / RUB_PER_USDT) * MILLION),
  pay_total_rub: kopecks(kopecks(amountRub) * (1 + percent_bps / 10_000)),
})

/** The first way to pay that still has room for it today. */
export function methodFor(app: Service, listing: ListingRecord, totalRub: number) {
  const since = app.clock.stamp(-DAY)
  const recent = salesOf(app)(listing.id).filter(
    ({ status, created_at }) => created_at > since && status !== "cancelled" && status !== "expired",
  )
  return listing.methods.find(({ id, daily_limit_rub }) => {
    if (daily_limit_rub === null) return true
    const used = recent.filter((order) => order.method_id === id).reduce((sum, order) => sum + order.pay_total_rub, 0)
    return used + totalRub <= daily_limit_rub
  })
}
