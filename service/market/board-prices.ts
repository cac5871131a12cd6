import type { BoardQuote } from "../../contract/board.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { balanceOf, MILLION } from "../people/balances.ts"
import { RUB_PER_USDT } from "../wallet/rates.ts"
import { BOARD_FEES } from "./board-catalog.ts"
import { type BoardListingRecord, stockOf } from "./board-records.ts"

/** Sums are shown with two decimals: they have no more, or something else would be paid. */
const CENT = MILLION / 100
export const inCents = (sum: number) => Math.ceil(sum / CENT) * CENT

export const MOST_UNITS = 50

/** Of one unit, in millionths of the app's currency. */
export const priceOf = ({ fixed, fixed_sum }: Pick<BoardListingRecord, "fixed" | "fixed_sum">): number =>
  fixed === "VLM" ? fixed_sum : inCents(Math.round(fixed_sum / RUB_PER_USDT))

export const inRub = (sum: number) => Math.round((sum / MILLION) * RUB_PER_USDT)

export interface Price {
  amount: number
  fee: number
  total: number
}

/** What so many units cost at this moment: the quote shows it, and the purchase takes it. */
export function totalOf(listing: BoardListingRecord, qty: number): Price {
  const amount = priceOf(listing) * qty
  const fee = Math.max(inCents(Math.round((amount * BOARD_FEES.fee_bps) / 10_000)), BOARD_FEES.min_fee_vlm * MILLION)
  return { amount, fee, total: amount + fee }
}

export function isAvailable(app: Service, listing: BoardListingRecord, qty: number): boolean {
  const most = listing.kind === "instant" ? MOST_UNITS : 1
  return listing.status === "active" && qty <= most && (stockOf(app, listing) ?? qty) >= qty
}

export function quoteFor(app: Service, buyerId: number, listing: BoardListingRecord, qty: number): BoardQuote {
  const { amount, fee, total } = totalOf(listing, qty)
  return {
    amount_vlm: amount / MILLION,
    fee_bps: BOARD_FEES.fee_bps,
    fee_vlm: fee / MILLION,
    total_vlm: total / MILLION,
    price_rub: inRub(total),
    available: isAvailable(app, listing, qty),
    need_vlm: Math.max(0, total - balanceOf(app, buyerId)) / MILLION,
    dispute_hours: RULES.escrow.secret_dispute_hours,
  }
}
