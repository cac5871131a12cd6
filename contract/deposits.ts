import type { ServerTime } from "./common.ts"

/** GET "/api/vlm/deposit/ton" */
export type TonDepositInfo =
  | { enabled: false }
  | {
      enabled: true
      address: string
      /** The person's own, for ever: it tells whose money it is. */
      code: string
      /** Opens a wallet app. */
      link: string
      min_usdt: number
    }

/** GET "/api/vlm/deposit/rub/quote?method=…&rub=…", or "&vlm=…" */
export interface DepositQuote {
  /** False: the method is closed. */
  enabled: boolean
  /** To be paid. */
  rub: number
  /** What arrives. */
  vlm: number
  /** Roubles for one USDT. */
  rate?: number
  /** What the method adds to it. */
  markup_pct?: number
  min_rub?: number
  max_rub?: number
  min_vlm?: number
}

export type CardStage = "CARD_AWAITING" | "CARD_QUEUED" | "CARD_EXCHANGE" | "CARD_BANK" | "CARD_SENT"

/** A request to top up with roubles. */
export interface RubDeposit {
  id: number
  method: string
  title?: string
  status: "created" | "pending" | "paid" | "expired" | "failed"
  /** How far a payment by card has come. */
  stage?: CardStage
  /** The stage or the failure in words. */
  stage_text?: string | null
  error?: string | null
  rub: number
  /** To be paid by SBP, where it differs. */
  pay_rub?: number
  /** What arrives. */
  vlm: number
  /** What has arrived. */
  credited?: number
  /** Opens the bank's app. */
  pay_url?: string | null
  /** The payer's. */
  phone?: string | null
  expires_at?: ServerTime | null
  /** Seconds until then: a device's clock may be wrong. */
  expires_in?: number
  /** The request has lapsed, and money may come all the same. */
  late_possible?: boolean
}

/** GET "/api/vlm/deposit/rub": the open requests and those of the last day. */
export interface RubDepositsReply {
  deposits: RubDeposit[]
  /** How many are open. */
  open?: number
  /** The most at once; no limit without it. */
  max_open?: number
}

/** GET "/api/vlm/deposit/rub/…", and what makes a request or gives it a card. */
export interface RubDepositReply {
  deposit: RubDeposit
}

/** GET "/api/vlm/deposit/rub/…/card-live": what happens on the bank's page. */
export interface CardLiveState {
  stage?: CardStage
  /** The bank waits for its code. */
  ready?: boolean
  /** A code is being typed in or looked at. */
  checking?: boolean
  typing?: boolean
  bank_step?: "loading" | "processing" | "ok" | "continue" | "error" | null
  /** What the bank says of the last code, in lower case. */
  code_error?: string | null
  codes_entered?: number
  /** The payment partner was asked again, so many times. */
  site_attempt?: number
  site_attempts?: number
  /** The payment has left the bank. */
  done?: boolean
  failed?: boolean
  /** Nothing was charged. */
  declined?: boolean
  reason_text?: string | null
}
