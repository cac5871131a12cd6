import type { ServerTime } from "./common.ts"
import type { DealStep } from "./rules.ts"
import type { User } from "./user.ts"

// Sums are in whole units of the currency or in roubles, with fractions.

export type P2PStatus =
  /** "created": the customer of a shop has chosen no seller yet. */
  "created" | "awaiting_payment" | "paid" | "disputed" | "completed" | "cancelled" | "expired"

/** The seller, the buyer, or the one who decides between them. */
export type P2PRole = "operator" | "customer" | "moderator"
/** "merchant": the shop that a customer buys from. */
export type P2PSender = P2PRole | "merchant" | "system"

export interface PayRequisites {
  type: "text" | "sbp" | "card"
  bank?: string
  holder?: string
  /** Free text; the phone or card number of the other two. */
  details: string
}

export type OrderAction = "pay" | "confirm" | "dispute" | "admit" | "cancel" | "appeal" | "invite"

/** What the reader may do now. */
export type OrderCan = Partial<Record<OrderAction | "chat" | "force_release", boolean>>

/** One deal. */
export interface P2POrder {
  id: number
  status: P2PStatus
  /** "proc": of a shop, whose customer may have no account. */
  kind: "buy" | "proc"
  amount_usdt: number
  /** What the buyer got in the end. */
  payout_amount?: number
  /** What the buyer transfers. */
  pay_total_rub: number
  amount_rub: number
  /** The outside rate that the deal was made at. */
  rub_per_usdt?: number
  /** The seller's share over that rate. */
  percent: number
  requisites?: PayRequisites
  pay_window_min: number
  confirm_window_min: number
  /** The service's clock when it answered: the device's own may be hours off. */
  now: ServerTime
  expires_at?: ServerTime
  confirm_due_at?: ServerTime
  /** Until then the chat of a closed deal goes on. */
  appeal_until?: ServerTime
  /** A moderator can be invited after so many messages of both sides. */
  invite_after?: number
  mod_invited?: boolean
  resolution_note?: string
  /** For the seller. */
  warning?: string
  /** "late": paid after the time ran out. */
  dispute?: { kind?: "late"; note: string; opened_by: P2PSender; at: ServerTime }
  frozen: number
  /** Whose transfer it will be, in the buyer's words. */
  payer?: { name?: string; bank?: string }
  operator: { user: User; terms: string }
  /** Null: a shop's customer. */
  buyer: Pick<User, "id" | "username"> | null
  merchant?: { name: string }
  created_at: ServerTime
  updated_at: ServerTime
  paid_at?: ServerTime
  decided_by?: "auto" | "moderator"
  appealed_by?: P2PSender
  /** Up to when the reader has seen what happened in it. */
  seen_at?: ServerTime
  /** In lists. */
  last_message?: { text?: string; sender: P2PSender; mine: boolean; at: ServerTime }
  can: OrderCan
}

export interface P2PMessage {
  id: number
  sender: P2PSender
  text?: string
  file?: { name: string; mime: string; size: number }
  /** "receipt" shows what a buyer paid, "statement" what has reached a seller. */
  kind?: "receipt" | "statement"
  created_at: ServerTime
}

/** GET "/api/p2p/orders/<id>". Messages come oldest first. */
export interface OrderReply {
  order: P2POrder
  role: P2PRole
  messages: P2PMessage[]
}

/** POST "/api/p2p/orders/<id>/messages" */
export interface OrderMessageReply {
  message: P2PMessage
}

interface DealCounts {
  deals: number
  completed: number
  disputes: number
  disputes_lost?: number
}

/** GET "/api/p2p/mod/orders/<id>": all that a moderator decides by. */
export interface P2PCaseInfo {
  order: P2POrder
  sides: {
    seller?: DealCounts & {
      user: User
      since?: ServerTime
      status: P2PListing["status"]
      success_pct?: number
      /** Deals that were not confirmed in time. */
      overdue: number
      balance: number
      /** Coins for sale. */
      listing: number
      with_this_buyer: number
    }
    /** "shop": a customer without an account. */
    buyer?: DealCounts & {
      kind: "user" | "shop"
      user?: User
      since?: ServerTime
      blocked?: boolean
      shop?: string
      ip?: string
      devices?: number
    }
  }
  /** The buyer's other deals, 20 at most. */
  customer_history: { id: number; fiat_total: number; status: P2PStatus; dispute_at?: ServerTime }[]
  /** Other deals in which the same file was attached. */
  duplicates: { order_id: number }[]
  messages: P2PMessage[]
}

/** GET "/api/p2p/mod/cases" */
export interface P2PCasesReply {
  cases?: Pick<P2POrder, "id" | "pay_total_rub" | "status" | "updated_at" | "appealed_by" | "last_message">[]
}

/** POST "/api/p2p/mod/orders/<id>/decide" */
export interface CaseDecision {
  /** To the buyer, back to the seller, or half to each. */
  action: "release" | "cancel" | "split"
  /** The order's frozen coins, as the moderator has seen them: of others by now the decision is refused. */
  frozen: number
  /** Both sides read it. */
  note: string
  suspend_operator: boolean
  block_customer: boolean
}

export interface PayMethod extends PayRequisites {
  id?: number
  daily_limit_rub: number | null
}

/** What somebody offers for sale. */
export interface P2PListing {
  /** The coins are frozen and buyers see them. */
  listed: boolean
  /** The seller's switch. */
  online: boolean
  /** Buyers see the seller at this moment. */
  online_now: boolean
  /** "off": by a moderator. */
  status: "active" | "off"
  sell_left: number
  percent: number
  /** The limits of one deal, in roubles. */
  min_fiat: number
  max_fiat: number
  terms: string
  about: string
  methods: PayMethod[]
  listing_hold: number
  /** In running deals. */
  frozen: number
  balance: number
  stats: { deals: number }
  /** What the seller may take for one deal by now. */
  deal_cap_rub: number
  next_tier?: { deals_left: number; success_pct?: number; max_rub: number }
}

/** POST "/api/p2p/listing" */
export interface ListingForm {
  /** All that shall be for sale; 0 takes the offer down. */
  amount: number
  /** What was left when the form was filled in: the same `amount` freezes nothing more, whatever was sold meanwhile. */
  sell_left?: number
  percent_bps: number
  min_rub: number
  max_rub: number
  terms: string
  about: string
  methods: PayMethod[]
}

/** Every change of a listing answers with it. */
export interface ListingReply {
  listing: P2PListing
}

export interface P2PStats {
  /** Sellers whom a buyer could choose now. */
  traders_online?: number
  max_deal_rub?: number
  pay_window_min?: number
  max_markup_pct?: number
  min_listing?: number
  confirm_window_min?: number
  /** Within it a dispute has to be answered. */
  evidence_min?: number
  deal_ladder?: DealStep[]
  new_operator_max_rub?: number
  new_operator_deals?: number
}

/** What somebody gets from the sales of those whom they invited. */
export interface TraderReferral {
  pct: number
  /** 0: without an end. */
  months?: number
  link: string
  handle: string
  invited: number
  selling: number
  earned: number
  pending: number
  /** Deals between accounts of one person. */
  skipped: number
  agent?: { pct: number; partners_selling: number; earned_from_partners: number }
}

/** GET "/api/p2p" */
export interface P2POverview {
  /** Deals in which the user sells. */
  orders: P2POrder[]
  /** Deals in which the user buys. */
  buys: P2POrder[]
  /** Null: never had one. */
  listing: P2PListing | null
  stats: P2PStats
  kpi?: { d30: { completed: number; earned_rub: number } }
  rub_per_usdt: number
  referral?: TraderReferral
}

/** A seller as buyers see them. */
export interface OperatorOffer {
  user: User
  /** Rises with every change of the terms: whoever agrees names the one that was read. */
  version: number
  online: boolean
  new: boolean
  stats: { deals?: number; success_pct?: number; avg_confirm_min?: number; disputes_lost?: number }
  banks: Pick<PayRequisites, "type" | "bank">[]
  percent: number
  /** For one coin. */
  price_rub?: number
  available?: number
  /** For the sum that was asked for. */
  total_rub?: number
  terms: string
}

/** GET "/api/p2p/book" and "/api/p2p/operators?amount_rub=…" */
export interface OffersReply {
  operators: OperatorOffer[]
  rub_per_usdt?: number
}

/** POST "/api/p2p/buy". Code "OFFER_CHANGED": the seller has other terms by now. */
export interface BuyRequest {
  operator_id: number
  version: number
  amount_rub: number
  terms: true
  payer_name?: string
  payer_bank?: string
}

export interface BuyReply {
  order: { id: number }
}

/** What the service tells about the exchange. */
export interface P2PEvents {
  "p2p:order": { id: number }
  "p2p:message": { order_id: number; message: P2PMessage }
  /** `quiet`: no sound, no system notification. `case`: about the order's dispute. */
  "p2p:notice": { text?: string; quiet?: boolean; order_id?: number | null; case?: boolean }
}
