import { readSum } from "@/wallet/shared/money.ts"

/**
 * Who may read the next post of an 18+ channel: whoever pays its price, or only subscribers. The price is in whole
 * units of the currency, as it was typed; what a sent post carries (`PostAccess`) is in millionths.
 */
export type NextAccess = { price: string; subs?: never } | { subs: true; price?: never }

const [LEAST, MOST] = [0.1, 5000]

/** "2,499" is "2.5"; null for what can't be a price. */
export function readPrice(typed: string): string | null {
  const price = readSum(typed) ?? 0
  return price >= LEAST && price <= MOST ? String(Math.round(price * 100) / 100) : null
}
