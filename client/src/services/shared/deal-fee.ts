import type { DealFees } from "@contract/deals.ts"

const DIGITS = 10_000

/** What the guarantor takes for a deal of that amount. The service counts with it too. */
export function dealFee(amount: number, fees: DealFees, premium: boolean): number {
  const { fee_bps = 100, premium_discount_pct = 50, min_fee_vlm = 1 } = fees
  const factor = premium ? 1 - premium_discount_pct / 100 : 1
  const raw = amount * (fee_bps / 10_000) * factor
  return Math.max(Math.floor(raw * DIGITS) / DIGITS, min_fee_vlm)
}
