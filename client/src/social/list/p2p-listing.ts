/*
 * Decides whether the user's offer is worth a row and words that row, with an order under way
 * taking precedence over the listing's own state.
 */
import type { P2POrder, P2POverview } from "@contract/p2p.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"

const WAITS: Partial<Record<P2POrder["status"], string>> = {
  awaiting_payment: "ждёт оплату",
  paid: "покупатель отметил оплату",
  disputed: "спор",
}

/**
 * The first match in list order wins: of "completed" and "paid", the paid one is returned.
 */
const activeOrder = ({ orders }: P2POverview) => orders.find(({ status }) => status in WAITS)

export const hasP2pListing = (overview: P2POverview): boolean =>
  Boolean(overview.listing?.listed || (overview.listing?.sell_left ?? 0) > 0 || activeOrder(overview))

/** What goes on with the user's offer, in one line. */
export function p2pListingLine(overview: P2POverview): string {
  const order = activeOrder(overview)
  const { listed, listing_hold = 0 } = overview.listing ?? {}
  // An empty last message counts as none.
  if (order) return `Сделка #${order.id}: ${order.last_message?.text || (listed ? WAITS[order.status] : "идёт")}`
  return listed
    ? `Выставлено · заморожено ${fmtVlm(listing_hold)} USDT VLM`
    : "Объявление не заморожено — откройте и сохраните сумму"
}
