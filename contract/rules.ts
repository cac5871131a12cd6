/** What a seller may take for one deal once they have so many behind them. */
export interface DealStep {
  max_rub: number
  deals?: number
  /** Percent of the seller's deals without a lost dispute or a missed term. */
  success_pct?: number
}

/** GET "/api/rules": the limits and fees of the moment. Amounts are in whole units of the currency. */
export interface Rules {
  deposit?: { ton_min?: number }
  payout?: { min?: number; fee?: number }
  p2p?: {
    max_markup_pct?: number
    deal_ladder?: DealStep[]
    max_deal_rub?: number
    new_operator_max_rub?: number
    new_operator_deals?: number
    /** Minutes. */
    pay_window_min?: number
    confirm_window_min?: number
    auto_dispute_min?: number
    overdue_strikes?: number
    /** How long after its end a deal can still be disputed. */
    late_hours?: number
    ref_pct?: number
    ref_months?: number
  }
  casino?: { min_age?: number; ref_pct?: number; ref_months?: number }
  escrow?: {
    fee_pct?: number
    min_fee?: number
    premium_discount_pct?: number
    accept_hours?: number
    auto_release_hours?: number
    secret_dispute_hours?: number
  }
  board?: { fee_pct?: number }
}
