import type { Priced } from "@contract/common.ts"
import { keptRequests } from "@/conversation/shared/kept-requests.ts"
import { type ApiError, api, newSendId as idem } from "@/core/net/api.ts"
import { isAnswered, isSettled } from "@/core/net/one-effect.ts"
import { getAccountId } from "@/core/net/session.ts"

export { idem }

const AGAIN_MS = 10 * 60_000
/** Soon after that the service forgets what it has answered: a repeat would be paid anew. */
const KEEP_MS = 20 * 3600_000

interface Press {
  idemKey: string
  /** Milliseconds since 1970. */
  at: number
  /** What the person agreed to with the first press. */
  agreed?: object
}

/** Payments without an answer, by path and body. Other tabs know them too, and so does the next start of the app. */
const presses = keptRequests<Press>("payments")
const nameOf = (path: string, body: object) => JSON.stringify([path, body])

/** From a clock that was set back since, nobody knows how old it is. */
const isOlder = ({ at }: Press, ms: number) => Math.abs(Date.now() - at) > ms

function freshPress(name: string): Press | undefined {
  const press = presses.read()[name]
  return press && !isOlder(press, AGAIN_MS) ? press : undefined
}

/** `proof`: takes the place of the question for the password. */
async function send<T>(name: string, { idemKey, agreed }: Press, proof?: { auth_key: string }): Promise<T> {
  const [path, body] = JSON.parse(name) as [string, object]
  /** A newer payment that has taken this one's place stays. */
  const close = () => {
    if (presses.read()[name]?.idemKey === idemKey) presses.keep(name, null)
  }
  try {
    const fields = { ...body, ...agreed, idempotency_key: idemKey, ...proof }
    const reply = await api<T>(path, { method: "POST", body: fields, idemKey })
    close()
    return reply
  } catch (error) {
    if (isSettled(error as ApiError)) close()
    throw error
  }
}

async function pay<T>(name: string, agreed?: object): Promise<T> {
  for (const [old, press] of Object.entries(presses.read())) if (isOlder(press, KEEP_MS)) presses.keep(old, null)
  const known = freshPress(name)
  const press = { ...(known ?? { idemKey: idem(), agreed }), at: Date.now() }
  presses.keep(name, press)
  try {
    return await send<T>(name, press)
  } catch (error) {
    // The password was asked for and not given: nothing was paid, unless another tab has pressed since.
    const isOnlyOne = !known && presses.read()[name]?.at === press.at
    if (isOnlyOne && (error as ApiError).code?.startsWith("PASSWORD_")) presses.keep(name, null)
    throw error
  }
}

/** The longest time between the two presses of a double click. The first one may be answered before the second. */
const DOUBLE_MS = 600
/** This page's payments, until a moment after their answer. */
const underway = new Map<string, Promise<unknown>>()

/**
 * The way of everything that costs money: `payOnce("/api/vlm/transfer", { to, amount })`. Whoever reads "no connection"
 * opens the sheet again, or the whole app, and presses once more, to pay once: within ten minutes the same payment is the
 * same request. Another sum or another person is another payment. `agreed`: what the person has agreed to with it, such as
 * a price that may rise. Until an answer comes, what they agreed to first counts: at the new price it would be paid a
 * second time.
 */
export function payOnce<T>(path: string, body: object, agreed?: object): Promise<T> {
  const name = nameOf(path, body)
  const mine = `${getAccountId()} ${name}`
  const running = underway.get(mine)
  if (running) return running as Promise<T>
  const payment = pay<T>(name, agreed)
  const end = () => underway.delete(mine)
  payment.then(() => setTimeout(end, DOUBLE_MS), end)
  underway.set(mine, payment)
  return payment
}

/**
 * For a payment that was refused: what it costs may have changed, and the next press has to show it. After a lost answer
 * everything stays, or that press would ask for another payment.
 */
export const lookAgain =
  (...loads: (() => unknown)[]) =>
  (failure: unknown): never => {
    if (isAnswered(failure as ApiError)) for (const load of loads) void load()
    throw failure
  }

/**
 * Whether the payment may have gone through unseen. The balance is lower then: whoever looks whether it suffices must let
 * the person press again all the same.
 */
export const isUnanswered = (path: string, body: object): boolean => freshPress(nameOf(path, body)) !== undefined

/**
 * What the next press pays for if that isn't `agreed`: a press that got no answer had other words. Whoever has changed them
 * since has to hear of it. Prices don't count.
 */
export function earlierTerms<T extends object>(path: string, body: object, agreed: T): T | undefined {
  const press = freshPress(nameOf(path, body))
  if (!press) return
  const wordsOf = ({ expected_price: _, ...words }: Priced) => JSON.stringify(words)
  const first = (press.agreed ?? {}) as T
  return wordsOf(first) === wordsOf(agreed) ? undefined : first
}

/** A payment that nobody has heard of since. */
export interface OpenPayment<B, T> {
  body: B
  /** The person has pressed just now, and may not be asked for it again. */
  isFresh: boolean
  /** The same request once more. */
  repeat(proof?: { auth_key: string }): Promise<T>
  /** What it led to is known by other ways: the same payment from now on is a new one. */
  forget(): void
}

export const openPayments = <B, T>(path: string): OpenPayment<B, T>[] =>
  Object.entries(presses.read()).flatMap(([name, press]) => {
    const [at, body] = JSON.parse(name) as [string, B]
    if (at !== path || isOlder(press, KEEP_MS)) return []
    return [
      {
        body,
        isFresh: !isOlder(press, AGAIN_MS),
        repeat: (proof) => send<T>(name, press, proof),
        forget: () => presses.keep(name, null),
      },
    ]
  })
