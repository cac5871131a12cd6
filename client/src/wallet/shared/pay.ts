import { onAccountWipe } from "@/core/base/wipe.ts"
import { type ApiError, api, newSendId as idem } from "@/core/net/api.ts"
import { isSettled, oneEffect } from "@/core/net/one-effect.ts"

export { idem }

const KEEP_MS = 10 * 60_000

interface Payment {
  once: ReturnType<typeof oneEffect>
  at: number
  /** The last try got none. */
  unanswered?: boolean
}

const payments = new Map<string, Payment>()
onAccountWipe(() => payments.clear())

function knownPayment(name: string): Payment | undefined {
  const known = payments.get(name)
  // The device's clock may be set meanwhile.
  return known && performance.now() - known.at < KEEP_MS ? known : undefined
}

/**
 * The way of everything that costs money: `payOnce("/api/vlm/transfer", { to, amount })`. Whoever reads "no connection"
 * opens the sheet again and presses once more, to pay once: within ten minutes the same payment is the same request.
 * Another sum or another person is another payment. `agreed`: what the person has agreed to with it, such as a price that
 * may rise. Until an answer comes, what they agreed to first counts: at the new price it would be paid a second time.
 */
export async function payOnce<T>(path: string, body: object, agreed: object = {}): Promise<T> {
  const name = JSON.stringify([path, body])
  const payment = knownPayment(name) ?? { once: oneEffect(idem), at: 0 }
  payment.at = performance.now()
  payments.set(name, payment)
  try {
    const reply = await payment.once(
      path,
      (idemKey, first) =>
        api<T>(path, { method: "POST", body: { ...body, ...first, idempotency_key: idemKey }, idemKey }),
      async () => agreed,
    )
    payment.unanswered = false
    return reply
  } catch (error) {
    payment.unanswered = !isSettled(error as Partial<ApiError>)
    throw error
  }
}

/**
 * Whether the payment may have gone through unseen. The balance is lower then: whoever looks whether it suffices must let
 * the person press again all the same.
 */
export const isUnanswered = (path: string, body: object): boolean =>
  knownPayment(JSON.stringify([path, body]))?.unanswered === true
