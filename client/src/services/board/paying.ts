import { isNeedVlm, needVlm } from "@/wallet/shared/need-vlm.ts"

/** Whoever lacks the money is offered to top up; the failure goes on to whoever tells it. */
export async function paying<T>(payment: Promise<T>): Promise<T> {
  try {
    return await payment
  } catch (error) {
    if (isNeedVlm(error)) needVlm(error)
    throw error
  }
}
