import { raise } from "../base/window-events.ts"

/** A deal on the exchange, or the dispute about it. */
export function openDeal(id: number, isCase?: unknown): void {
  if (isCase && id) raise("vm:open-case", id)
  else raise("vm:open-wallet", { p2p: "deals", deal: id || null })
}
