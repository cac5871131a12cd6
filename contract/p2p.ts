export interface P2pOrder {
  id: number
  status: "created" | "awaiting_payment" | "paid" | "disputed" | "completed" | "cancelled" | "expired"
  last_message?: { text?: string | null } | null
}

/** The user's own offer. */
export interface P2pListing {
  /** Buyers see it. */
  listed?: boolean
  /** Still for sale, whole units of the currency. */
  sell_left?: number | string
  /** Frozen for it, whole units of the currency. */
  listing_hold?: number
}

/** GET "/api/p2p" */
export interface P2pOverview {
  listing?: P2pListing | null
  /** Deals in which the user sells. */
  orders?: P2pOrder[]
}

/** What the service tells about the exchange. */
export interface P2pEvents {
  /** `quiet`: no sound, no system notification. `case`: about the order's dispute. */
  "p2p:notice": { text?: string; quiet?: boolean; order_id?: number | null; case?: boolean }
}
