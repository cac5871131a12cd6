import { raise } from "@/core/base/window-events.ts"

interface NeedVlm {
  code?: string
  message?: string
  need?: number | string
  need_vlm?: number | string
  amount?: number | string
}

/** The request was refused because the balance is short. */
export const isNeedVlm = (error: unknown): boolean => (error as NeedVlm | null)?.code === "NEED_VLM"

interface Offer {
  need?: number
  /** What was to be paid. */
  reason?: string
}

/** Offers to top up by what is missing. */
export function needVlm(error: unknown, { need, reason }: Offer = {}): void {
  const refused = (error ?? {}) as NeedVlm
  raise("vm:need-vlm", {
    need: Number(refused.need) || Number(refused.need_vlm) || need || 0,
    amount: Number(refused.amount) || 0,
    reason: reason || refused.message || "",
  })
}

/** For a payment that failed: only what a top-up doesn't mend goes on as a failure. */
export function topUpOrThrow(error: unknown, offer?: Offer): void {
  if (!isNeedVlm(error)) throw error
  needVlm(error, offer)
}
