import { Failure } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { balanceOf, give, type Held, NOTHING, refund, spendHeld, take } from "../people/balances.ts"
import { type ListingRecord, listingsTable } from "./listing-records.ts"
import { type OrderRecord, ordersTable } from "./order-records.ts"

export const join = (a: Held, b: Held): Held => ({
  sum: a.sum + b.sum,
  cashable: a.cashable + b.cashable,
})

/** Cuts so much off a hold; the ordinary coins go first, as when they are spent. */
export function cut(held: Held, sum: number): [part: Held, rest: Held] {
  const rest = spendHeld(held, sum)
  return [{ sum, cashable: held.cashable - rest.cashable }, rest]
}

/** Freezes coins of the balance for the listing, or gives them back, until it holds so much. */
export function fillListing(app: Service, listing: ListingRecord, sum: number) {
  const more = sum - listing.held.sum
  if (more > 0) {
    const { held } = take(app, listing.id, { sum: more, type: "p2p_lock", meta: { listing: true } })
    listing.held = join(listing.held, held)
  } else if (more < 0) {
    const [back, rest] = cut(listing.held, -more)
    listing.held = rest
    refund(app, listing.id, back, { type: "p2p_unlock", meta: { listing: true } })
  }
}

/** The seller still has what the order lacks. */
export const canFreeze = (app: Service, { seller_id, sum, held }: OrderRecord) =>
  (listingsTable(app).get(seller_id)?.held.sum ?? 0) + balanceOf(app, seller_id) >= sum - held.sum

const noteOf = ({ id }: OrderRecord) => `Сделка #${id}`

/** Freezes what the order lacks: first from the seller's listing, then from their balance. False: not all is there. */
export function freezeFor(app: Service, order: OrderRecord): boolean {
  const listing = listingsTable(app).get(order.seller_id)
  const fromListing = Math.min(order.sum - order.held.sum, listing?.held.sum ?? 0)
  if (listing && fromListing > 0) {
    const [part, rest] = cut(listing.held, fromListing)
    order.held = join(order.held, part)
    listingsTable(app).put({ ...listing, held: rest })
    ordersTable(app).put(order)
  }
  const sum = Math.min(order.sum - order.held.sum, balanceOf(app, order.seller_id))
  if (sum > 0) {
    const { held } = take(app, order.seller_id, { sum, type: "p2p_lock", note: noteOf(order) })
    order.held = join(order.held, held)
    ordersTable(app).put(order)
  }
  return order.held.sum >= order.sum
}

/** The order's coins go back into the seller's listing, or to the balance when the listing is down. */
export function giveBack(app: Service, order: OrderRecord) {
  const { held } = order
  order.held = NOTHING
  const listing = listingsTable(app).get(order.seller_id)
  if (listing?.listed) listingsTable(app).put({ ...listing, held: join(listing.held, held) })
  else refund(app, order.seller_id, held, { type: "p2p_unlock", note: noteOf(order) })
}

/** Only frozen coins go to the buyer, or to the shop that sold to them: all of them, or so many. */
export function payOut(app: Service, order: OrderRecord, sum = order.held.sum) {
  const [part, rest] = cut(order.held, sum)
  Object.assign(order, { held: rest, released: part, paid_out: sum })
  // Bought for roubles, they can be sold again, but don't leave as USDT.
  const receiver = order.buyer_id ?? order.merchant_id
  if (receiver && sum > 0) give(app, receiver, { sum, type: "p2p_release", note: noteOf(order) })
}

/** From the buyer to the seller again; refused when the buyer has spent them. */
export function takeBack(app: Service, order: OrderRecord) {
  const { released = NOTHING, buyer_id } = order
  if (buyer_id !== null && balanceOf(app, buyer_id) < released.sum) {
    throw new Failure(409, "У покупателя уже нет этих монет: вернуть их нельзя")
  }
  if (buyer_id !== null) take(app, buyer_id, { sum: released.sum, type: "p2p_lock", note: noteOf(order) })
  refund(app, order.seller_id, released, { type: "p2p_unlock", note: noteOf(order) })
  Object.assign(order, { released: undefined, paid_out: undefined })
}
