import type { OperatorOffer, OrderCan, P2PMessage, P2POrder } from "./p2p.ts"

// What a shop's customer pays by, without an account. Times are ISO texts here.

/** The shop's order as its customer sees it. */
export interface PayOrder
  extends Pick<
    P2POrder,
    | "id"
    | "status"
    | "amount_rub"
    | "pay_total_rub"
    | "percent"
    | "requisites"
    | "invite_after"
    | "mod_invited"
    | "decided_by"
    | "resolution_note"
  > {
  description?: string
  operator?: Pick<P2POrder["operator"], "terms">
  /** The service's clock when it answered. */
  now: string
  expires_at?: string
  appeal_until?: string
  /** "merchant": the shop alone has payments checked. */
  dispute_mode?: "merchant"
  return_url?: string
  can: Pick<OrderCan, "dispute" | "admit" | "appeal" | "invite"> & { ask_shop?: boolean }
}

export interface PayOperator extends Omit<OperatorOffer, "user" | "online" | "price_rub" | "available"> {
  user: Pick<OperatorOffer["user"], "id" | "username" | "display_name">
  total_rub: number
}

/** GET "/api/pay/o/<public id>" */
export interface PayView {
  order: PayOrder
  /** The best first. */
  operators: PayOperator[]
  messages: P2PMessage[]
  rules: { pay_window_min: number; confirm_window_min: number }
  /** Another device pays; this one has to tell the code that was shown there. */
  needs_code?: boolean
}

/** Every action answers with it. */
export interface PayReply extends Pick<PayView, "order" | "messages"> {
  /** Once, to the device that has agreed to a recipient's terms. */
  access_code?: string
}

/** POST ".../accept". Code "OFFER_CHANGED": the recipient has other terms by now. */
export interface PayAccept {
  operator_id: number
  version: number
  device: string
  terms: true
  payer_name?: string
  payer_bank?: string
}

/** What the page tells the shop's window around it. */
export interface PayStatusMessage {
  type: "vellomirk:pay"
  status: PayOrder["status"]
  deal_id: number
}
