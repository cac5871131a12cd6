import type { BoardListing, BoardOrder, BoardReview, BoardSeller } from "../../contract/board.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { MILLION } from "../people/balances.ts"
import { placeOf } from "./board-catalog.ts"
import { pinsTable } from "./board-pins.ts"
import { inRub, priceOf } from "./board-prices.ts"
import {
  type BoardListingRecord,
  type BoardOrderRecord,
  boardIndexes,
  isPast,
  isSale,
  sellerOf,
  stockOf,
  versionOf,
} from "./board-records.ts"
import { dealsTable, hasGoods } from "./deal-records.ts"
import { reputationOf } from "./deal-views.ts"

/** Deals that a seller needs for it. */
const LEVELS = [
  [200, "platinum"],
  [50, "gold"],
  [10, "silver"],
] as const

const reviewsOf = (app: Service, sellerId: number) =>
  boardIndexes(app)
    .soldBy(sellerId)
    .flatMap((order) => (order.review ? [{ order, review: order.review }] : []))

/** Null without a review. */
export function ratingOf(app: Service, sellerId: number): number | null {
  const reviews = reviewsOf(app, sellerId)
  const sum = reviews.reduce((all, { review }) => all + review.rating, 0)
  return reviews.length ? Math.round((sum / reviews.length) * 10) / 10 : null
}

export function sellerFor(app: Service, readerId: number, userId: number): BoardSeller {
  const { shop } = sellerOf(app, userId)
  const reputation = reputationOf(app, userId)
  return {
    ...personOf(app, readerId, userId),
    member_since: app.accounts.users.get(userId)?.created_at,
    level: LEVELS.find(([deals]) => reputation.deals_done >= deals)?.[1] ?? "new",
    badge: null,
    rating: ratingOf(app, userId),
    reviews: reviewsOf(app, userId).length,
    reputation,
    shop: shop && !isPast(app, shop.until) ? shop : null,
    sold: boardIndexes(app)
      .soldBy(userId)
      .filter((order) => isSale(app, order)).length,
  }
}

export const salesOf = (app: Service, { id }: BoardListingRecord) =>
  boardIndexes(app)
    .ordersOf(id)
    .filter((order) => isSale(app, order)).length

export function listingFor(app: Service, readerId: number, listing: BoardListingRecord): BoardListing {
  const { id, status, category, title, description, photos, kind, fixed, delivery_hours, attrs } = listing
  const { parent, child } = placeOf(category)!
  const price = priceOf(listing)
  const isOwn = readerId === listing.seller_id
  return {
    id,
    version: versionOf(listing),
    status,
    category,
    title,
    description,
    photos,
    kind,
    fixed,
    delivery_hours,
    attrs,
    parent: parent.key,
    parent_title: parent.title,
    category_title: child.title,
    price_vlm: price / MILLION,
    price_rub: fixed === "RUB" ? listing.fixed_sum / MILLION : inRub(price),
    fixed_price: listing.fixed_sum / MILLION,
    stock: stockOf(app, listing),
    seller: sellerFor(app, readerId, listing.seller_id),
    views: listing.viewers.length,
    sales: salesOf(app, listing),
    pinned: pinsTable(app).get(id) !== undefined,
    highlighted: !isPast(app, listing.highlighted_until),
    ...(isOwn && listing.moderation_note && { moderation_note: listing.moderation_note }),
  }
}

const LAST_REVIEWS = 30

/** Newest first. */
export const reviewsFor = (app: Service, readerId: number, sellerId: number): BoardReview[] =>
  reviewsOf(app, sellerId)
    .sort((a, b) => b.review.id - a.review.id)
    .slice(0, LAST_REVIEWS)
    .map(({ order, review: { id, rating, text, at } }) => ({
      id,
      rating,
      text,
      buyer: { username: personOf(app, readerId, order.buyer_id).username },
      created_at: at,
      listing_title: order.title,
    }))

export const mayReview = (app: Service, readerId: number, order: BoardOrderRecord) =>
  readerId === order.buyer_id && !order.review && dealsTable(app).get(order.deal_id)?.status === "released"

export function orderFor(app: Service, readerId: number, order: BoardOrderRecord): BoardOrder {
  const { id, listing_id, title, kind, qty, deal_id, review, created_at } = order
  const deal = dealsTable(app).get(deal_id)!
  return {
    id,
    qty,
    created_at,
    listing: { id: listing_id, title, kind },
    amount_vlm: (deal.sum + deal.fee) / MILLION,
    status: deal.status,
    escrow_id: deal_id,
    has_secret: hasGoods(deal, readerId === order.buyer_id ? "buyer" : "seller"),
    buyer: personOf(app, readerId, order.buyer_id),
    seller: personOf(app, readerId, order.seller_id),
    review: review ? { rating: review.rating, text: review.text } : null,
    can_review: mayReview(app, readerId, order),
  }
}
