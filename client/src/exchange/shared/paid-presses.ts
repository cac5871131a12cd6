import type { OrderReply } from "@contract/p2p.ts"
import { createStore } from "zustand/vanilla"
import { sleep } from "@/core/base/async.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { type ApiError, api, newIdempotencyKey } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { keptRequests } from "@/core/vault/kept-requests.ts"

// "Я оплатил" is pressed just back from the bank's app, often before the network is there. If it got lost, time would run
// out and the coins would go back to the seller, with the money already sent.

const AGAIN_MS = 3000

/** Deals whose press has no answer yet. */
export const paidPresses = createStore<readonly number[]>(() => [])

const running = new Map<number, Promise<OrderReply>>()
let stop = new AbortController()
onAccountWipe(() => {
  stop.abort()
  stop = new AbortController()
  running.clear()
  paidPresses.setState([], true)
})
askBeforeLoss(() => running.size > 0)

/** The keys of the requests, by order. */
const kept = keptRequests<string>("p2p_paid")

function keep(id: number, key: string | null) {
  kept.keep(id, key)
  paidPresses.setState((ids) => [...ids.filter((other) => other !== id), ...(key ? [id] : [])], true)
}

const isFinal = (error: Partial<ApiError>) => isAnswered(error) || error.code === "PASSWORD_CANCELLED"

/** The seller knows of the payment. */
const isMarked = ({ order: { status } }: OrderReply) =>
  status === "paid" || status === "disputed" || status === "completed"

async function tell(id: number, idemKey: string, signal: AbortSignal): Promise<OrderReply> {
  const path = `/api/p2p/orders/${id}`
  try {
    return await api<OrderReply>(`${path}/paid`, { method: "POST", body: {}, idemKey, signal })
  } catch (error) {
    if (!isFinal(error as Partial<ApiError>)) throw error
    // Another device was quicker, or the seller, who has found the money: nothing is wrong then.
    const reply = await api<OrderReply>(path, { signal })
    if (isMarked(reply)) return reply
    throw error
  }
}

async function deliver(id: number, idemKey: string, { signal }: AbortController): Promise<OrderReply> {
  for (;;) {
    try {
      return await tell(id, idemKey, signal)
    } catch (error) {
      signal.throwIfAborted()
      if (isFinal(error as Partial<ApiError>)) throw error
      await sleep(AGAIN_MS, signal)
    }
  }
}

async function run(id: number, idemKey: string): Promise<OrderReply> {
  const current = stop
  try {
    keep(id, idemKey)
    return await deliver(id, idemKey, current)
  } catch (error) {
    // The failure is told wherever the person is by now: their money may be gone.
    const text = (error as Error).message
    if (!current.signal.aborted) void askConfirm({ title: `Сделка #${id}: оплата не отмечена`, text, alert: true })
    throw error
  } finally {
    if (!current.signal.aborted) {
      running.delete(id)
      keep(id, null)
    }
  }
}

function start(id: number, idemKey: string): Promise<OrderReply> {
  const job = running.get(id) ?? run(id, idemKey)
  running.set(id, job)
  return job
}

/** Marks the payment, however long that takes. Fails only when the service has refused. */
export const pressPaid = (id: number): Promise<OrderReply> => start(id, kept.read()[id] ?? newIdempotencyKey())

/** Goes on with what the last page could not tell. */
export function resumePresses(): void {
  for (const [id, key] of Object.entries(kept.read())) start(Number(id), key).catch(() => {})
}
