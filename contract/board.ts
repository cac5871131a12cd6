import type { Priced, ServerTime } from "./common.ts"
import type { DealReputation, DealStatus } from "./deals.ts"
import type { User } from "./user.ts"

// Sums are in whole units of the currency, with fractions.

/** How the goods come to the buyer: from the stock at once, by the seller in the chat, or as work. */
export type ListingKind = "instant" | "manual" | "service"
export type ListingStatus = "draft" | "review" | "active" | "paused" | "sold_out" | "removed"

/** What the seller tells of the goods, by the key of the category's field. Numbers stay as they were typed. */
export type ListingAttrs = Record<string, string | boolean>

export interface BoardSeller extends User {
  member_since?: ServerTime
  level?: string
  badge?: "kyc_full" | "age_verified" | null
  /** The average of the reviews. */
  rating?: number | null
  reviews?: number
  reputation?: DealReputation
  shop?: { title: string; about?: string; until: ServerTime } | null
  sold?: number
  /** On the person's own record: until then they can't publish. */
  banned_until?: ServerTime | null
}

export interface BoardListing {
  id: number
  /** Another one when anything but the price has changed of what a buyer reads. */
  version: string
  status: ListingStatus
  /** Key of the top category. */
  parent: string
  parent_title: string
  category: string
  category_title: string
  title: string
  description: string
  photos: string[]
  kind: ListingKind
  /** Null when no rate is known for a price in roubles. */
  price_vlm: number | null
  price_rub: number | null
  /** The currency in which the price stays the same. */
  fixed: "VLM" | "RUB"
  fixed_price: number
  /** Null: as many as are wanted. */
  stock: number | null
  delivery_hours?: number
  attrs: ListingAttrs
  seller: BoardSeller
  views: number
  sales: number
  pinned?: boolean
  highlighted?: boolean
  moderation_note?: string
}

export interface CategoryField {
  key: string
  label: string
  type: "select" | "bool" | "number" | "text"
  required?: boolean
  /** What can be chosen in a "select". */
  options?: string[]
}

export interface BoardCategory {
  key: string
  title: string
  /** Listings in it. */
  count: number
  children?: BoardCategory[]
  fields?: CategoryField[]
}

export interface BoardFees {
  /** Hundredths of a percent, paid by the buyer on top of the price. */
  fee_bps: number
  min_fee_vlm?: number
  free_listings: number
  listing_vlm_month: number
  bump_vlm: number
  highlight_vlm: number
  shop_vlm_month?: number
}

/** GET "/api/board/categories" */
export interface BoardMeta {
  categories: BoardCategory[]
  fees: BoardFees
  strikes_to_ban?: number
  rub_per_vlm?: number
}

export interface BoardReview {
  id: number
  rating: number
  text: string
  buyer: Pick<User, "username">
  created_at: ServerTime
  listing_title: string
}

export interface BoardOrder {
  id: number
  listing: Pick<BoardListing, "id" | "title" | "kind">
  qty: number
  /** With the commission. */
  amount_vlm: number
  status: DealStatus
  escrow_id: number
  /** The goods can be opened in the deal. */
  has_secret: boolean
  buyer: User
  seller: User
  review: Pick<BoardReview, "rating" | "text"> | null
  can_review: boolean
  created_at: ServerTime
}

/** GET "/api/board/me" */
export interface BoardMe {
  listings: BoardListing[]
  purchases: BoardOrder[]
  sales: BoardOrder[]
  seller: BoardSeller
  strikes: number
}

/** GET "/api/board/feed?…" */
export interface BoardFeedPage {
  items: BoardListing[]
  /** How many listings the whole query has found. */
  total: number
  per: number
}

/** GET "/api/board/listings/<id>" */
export interface ListingPage {
  listing: BoardListing
  /** Reviews of the seller. */
  reviews: BoardReview[]
}

/** GET "/api/board/sellers/<id>" and "/api/board/shop/<username>" */
export interface SellerPage {
  seller: BoardSeller
  listings: BoardListing[]
  reviews: BoardReview[]
}

/** GET "/api/board/listings/<id>/quote?qty=…" */
export interface BoardQuote {
  amount_vlm: number
  fee_bps: number
  fee_vlm: number
  total_vlm: number
  price_rub: number | null
  available: boolean
  /** What the buyer's balance lacks. */
  need_vlm: number
  /** For goods that come at once: after so many hours the seller is paid by itself. */
  dispute_hours?: number
}

/** POST "/api/board/listings/<id>/buy" */
export interface BoardBuyRequest extends Priced {
  qty: number
  /** Of the listing that was read: another one isn't sold ("LISTING_CHANGED"). */
  version?: string
}

export interface BoardOrderReply {
  order: BoardOrder
}

/** POST "/api/board/listings", and PATCH of one */
export interface ListingRequest {
  category: string
  title: string
  description: string
  price: number
  currency_mode: "VLM" | "RUB"
  kind: ListingKind
  /** Left out, the stock stays as it is. */
  stock?: number | null
  delivery_hours: number
  attrs: ListingAttrs
}

/** Every change of a listing. */
export interface BoardListingReply {
  listing: BoardListing
}

/** One unit of goods that are handed out at once. */
export interface StockItem {
  id: number
  /** Enough of it for the seller to know it. */
  preview: string
  sold: boolean
  order_id?: number
}

/** GET "/api/board/listings/<id>/secrets" */
export interface StockReply {
  secrets: StockItem[]
}

/** POST of {secrets} there */
export interface StockAddedReply {
  added: number
  /** Unsold units. */
  stock: number
}

/** GET "/api/board/pins/<top category>" */
export interface PinAuction {
  slots: number
  full: boolean
  min_bid_day: number
  max_days: number
  active: { id: number; title: string; bid_day: number; until: ServerTime }[]
}

/** GET "/api/board/admin/review" */
export interface BoardReviewQueue {
  listings: BoardListing[]
  banned?: { id: number; username: string; banned_until: ServerTime }[]
}

export interface BoardEvents {
  /** One of the person's own listings has changed, or the queue of the team. */
  "board:listing": { id: number }
}
