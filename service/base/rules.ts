import type { Rules } from "../../contract/rules.ts"
import type { Service } from "./service.ts"

/** The limits and fees of this service: whoever checks a sum takes it from here. */
export const RULES = {
  deposit: { ton_min: 1 },
  payout: { min: 10, fee: 0.5 },
  p2p: {
    max_markup_pct: 15,
    deal_ladder: [
      { max_rub: 5000 },
      { deals: 1, max_rub: 20_000 },
      { deals: 10, success_pct: 95, max_rub: 100_000 },
      { deals: 50, success_pct: 97, max_rub: 300_000 },
    ],
    max_deal_rub: 300_000,
    new_operator_max_rub: 5000,
    new_operator_deals: 1,
    pay_window_min: 30,
    confirm_window_min: 60,
    auto_dispute_min: 120,
    overdue_strikes: 2,
    late_hours: 24,
    ref_pct: 0.5,
    ref_months: 12,
  },
  casino: { min_age: 18, ref_pct: 10, ref_months: 12 },
  escrow: {
    fee_pct: 3,
    min_fee: 0.5,
    premium_discount_pct: 50,
    accept_hours: 48,
    auto_release_hours: 72,
    secret_dispute_hours: 24,
  },
  board: { fee_pct: 5 },
} satisfies Rules

export function rules({ http }: Service) {
  http.open.get("/api/rules", (): Rules => RULES)
}
