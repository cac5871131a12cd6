import type { Priced, ServerTime } from "./common.ts"
import type { GiftRecord } from "./message.ts"

// Sums are in whole units of the currency.

export interface GiftCatalogItem {
  id: number
  emoji: string
  title: string
  price_vlm: number
  kind: "regular" | "limited"
  /** Copies still for sale, and all there will be: of limited gifts. */
  left?: number
  supply?: number
}

/** GET "/api/gifts/catalog" */
export interface GiftCatalog {
  catalog: GiftCatalogItem[]
  max_attach_vlm: number
}

/** POST "/api/gifts/send" */
export interface GiftRequest extends Priced {
  to_id: number
  catalog_id: number
  /** The chat of the two that shows it. */
  chat_id?: number
  message?: string
  anonymous: boolean
  attach_vlm?: number
}

export interface GiftReply {
  gift: GiftRecord
}

/** A gift that somebody was given, in the lists of the two. */
export interface KeptGift extends GiftRecord {
  id: number
  price_vlm: number
  created_at: ServerTime
  shown_on_profile: boolean
}

/** GET "/api/gifts" */
export interface GiftsReply {
  received: KeptGift[]
  sent: KeptGift[]
  stats: { received: number }
}
