import { onAccountWipe } from "@/core/base/wipe.ts"
import { api, newSendId as idem } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"

export { idem }

const KEEP_MS = 10 * 60_000

const payments = new Map<string, { once: ReturnType<typeof oneEffect>; at: number }>()
onAccountWipe(() => payments.clear())

/**
 * The way of everything that costs money: `payOnce("/api/vlm/transfer", { to, amount })`. Whoever reads "no connection"
 * opens the sheet again and presses once more, to pay once: within ten minutes the same payment is the same request.
 * Another sum or another person is another payment.
 */
export async function payOnce<T>(path: string, body: object): Promise<T> {
  const name = JSON.stringify([path, body])
  const known = payments.get(name)
  // The device's clock may be set meanwhile.
  const now = performance.now()
  const payment = known && now - known.at < KEEP_MS ? known : { once: oneEffect(idem), at: now }
  payments.set(name, payment)
  return payment.once(path, (idemKey) =>
    api<T>(path, { method: "POST", body: { ...body, idempotency_key: idemKey }, idemKey }),
  )
}
