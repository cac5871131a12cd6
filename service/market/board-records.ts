import { createHash } from "node:crypto"
import type { ListingAttrs, ListingKind, ListingStatus } from "../../contract/board.ts"
import type { ServerTime } from "../../contract/common.ts"
import { type Service, shared } from "../base/service.ts"
import type { Held } from "../people/balances.ts"
import { dealsTable } from "./deal-records.ts"
import { openGoods, sealGoods } from "./goods.ts"

export interface BoardListingRecord {
  id: number
  seller_id: number
  status: ListingStatus
  category: string
  title: string
  description: string
  photos: string[]
  kind: ListingKind
  fixed: "VLM" | "RUB"
  /** Millionths of that currency. */
  fixed_sum: number
  /** Null: without end. Of goods that are handed out at once the items count (`stockOf`). */
  stock: number | null
  delivery_hours: number
  attrs: ListingAttrs
  /** Who has opened it. */
  viewers: number[]
  moderation_note?: string
  /** The words that a moderator has let pass. */
  approved?: string
  /** Who has complained, and of what. */
  reports?: Record<number, string>
  /** Where the listing came in the order of the feed. */
  published_at?: ServerTime
  /** A place beyond the free ones is paid until then, also while the listing is paused. */
  paid_until?: ServerTime
  /** What that place has cost, as long as no moderator has let the listing in. */
  month?: Held
  bumped_until?: ServerTime
  highlighted_until?: ServerTime
}

interface ItemRecord {
  id: number
  listing_id: number
  sealed: string
  preview: string
  order_id?: number
}

export interface BoardOrderRecord {
  id: number
  listing_id: number
  buyer_id: number
  seller_id: number
  /** As it was bought. */
  title: string
  kind: ListingKind
  qty: number
  deal_id: number
  created_at: ServerTime
  /** The deal goes on. */
  open: boolean
  /** The buyer hears then that the seller is late. */
  late_at?: ServerTime
  review?: { id: number; rating: number; text: string; at: ServerTime }
}

export interface SellerRecord {
  /** The user's. */
  id: number
  strikes: number
  banned_until?: ServerTime
  shop?: { title: string; about: string; until: ServerTime }
}

export const boardListings = ({ state }: Pick<Service, "state">) => state.table<BoardListingRecord>("board_listings")
export const boardOrders = ({ state }: Pick<Service, "state">) => state.table<BoardOrderRecord>("board_orders")
const itemsTable = ({ state }: Pick<Service, "state">) => state.table<ItemRecord>("board_items")
const sellersTable = ({ state }: Pick<Service, "state">) => state.table<SellerRecord>("board_sellers")

export const boardIndexes = shared((app) => {
  const orders = boardOrders(app)
  return {
    listingsOf: boardListings(app).index((listing) => listing.seller_id),
    listingsIn: boardListings(app).index((listing) => listing.status),
    itemsOf: itemsTable(app).index((item) => item.listing_id),
    ordersOf: orders.index((order) => order.listing_id),
    boughtBy: orders.index((order) => order.buyer_id),
    soldBy: orders.index((order) => order.seller_id),
    running: orders.index((order) => order.open),
  }
})

/** Of all that a buyer reads, but for the price: that is compared apart. */
export function versionOf({ category, title, description, photos, delivery_hours, attrs }: BoardListingRecord): string {
  const words = JSON.stringify([category, title, description, photos, delivery_hours, attrs])
  return createHash("sha256").update(words).digest("base64url")
}

export const isPast = (app: Service, time: ServerTime | undefined) => !time || time <= app.clock.stamp()

/** A ban that is over takes its strikes with it. */
export function sellerOf(app: Service, userId: number): SellerRecord {
  const seller = sellersTable(app).get(userId) ?? { id: userId, strikes: 0 }
  if (!seller.banned_until || !isPast(app, seller.banned_until)) return { ...seller }
  return { ...seller, banned_until: undefined, strikes: 0 }
}
export const keepSeller = (app: Service, seller: SellerRecord) => sellersTable(app).put(seller)
export const bannedSellers = (app: Service) =>
  sellersTable(app).filter(({ banned_until }) => banned_until !== undefined && !isPast(app, banned_until))

// The stock: passwords and keys, each handed out once.

export const isUnsold = ({ order_id }: { order_id?: number }) => order_id === undefined

export const unsoldOf = (app: Service, listingId: number) => boardIndexes(app).itemsOf(listingId).filter(isUnsold)

export const stockOf = (app: Service, { id, kind, stock }: BoardListingRecord): number | null =>
  kind === "instant" ? unsoldOf(app, id).length : stock

const LONGEST_PREVIEW = 12

/** What is in stock already, or was, is left out: two buyers would get the same. Returns how many are new. */
export function addItems(app: Service, listingId: number, texts: string[]): number {
  const known = new Set(
    boardIndexes(app)
      .itemsOf(listingId)
      .map(({ sealed }) => openGoods(app, sealed)),
  )
  const before = known.size
  for (const text of texts) {
    if (known.has(text)) continue
    known.add(text)
    itemsTable(app).put({
      id: app.state.nextId("board_items"),
      listing_id: listingId,
      sealed: sealGoods(app, text),
      preview: `${text.slice(0, Math.min(LONGEST_PREVIEW, Math.ceil(text.length / 2)))}…`,
    })
  }
  return known.size - before
}

/** Takes so many units out of stock; the text is what the buyer gets. */
export function handOut(app: Service, items: ItemRecord[], orderId: number) {
  for (const item of items) itemsTable(app).put({ ...item, order_id: orderId })
}
export function takeBack(app: Service, { id, listing_id }: BoardOrderRecord) {
  const items = boardIndexes(app)
    .itemsOf(listing_id)
    .filter(({ order_id }) => order_id === id)
  for (const item of items) itemsTable(app).put({ ...item, order_id: undefined })
}
export const goodsOf = (app: Service, items: ItemRecord[]) =>
  items.map(({ sealed }) => openGoods(app, sealed)).join("\n")

export const dropItem = (app: Service, id: number) => itemsTable(app).remove(id)

/** Neither called off nor decided against the seller. */
export function isSale(app: Service, { deal_id }: BoardOrderRecord): boolean {
  const status = dealsTable(app).get(deal_id)?.status
  return status !== "refunded" && status !== "expired"
}
