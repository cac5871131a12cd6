import { keptRequests } from "@/conversation/shared/kept-requests.ts"
import { withLock } from "@/core/base/async.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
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

/** Payments without an answer, by path and body. */
const presses = keptRequests<Press>("payments")
const nameOf = (path: string, body: object) => JSON.stringify([path, body])
/** The longest time between the two presses of a double click. The first one may be answered before the second. */
const DOUBLE_MS = 600

const isOlder = ({ at }: Press, ms: number) => Date.now() - at > ms

function freshPress(name: string): Press | undefined {
  const press = presses.read()[name]
  return press && !isOlder(press, AGAIN_MS) ? press : undefined
}

/** Takes the lock and resolves to what gives it back. */
const holdLock = (locks: LockManager, name: string) =>
  new Promise<() => void>((begun, failed) => {
    const hold = () => new Promise<void>((end) => begun(end))
    locks.request(name, { mode: "shared" }, hold).catch(failed)
  })

/**
 * Two tabs can be asked for the same payment in the same moment. What one of them stores, the other may read some
 * milliseconds too late: they tell each other by the names of locks.
 */
const beginPress = (name: string, agreed?: object) =>
  withLock("vm-payments", async () => {
    const locks = globalThis.navigator?.locks
    const start = `vm-payment ${name} `
    const { held = [] } = (await locks?.query()) ?? {}
    const other = held.find((lock) => lock.name?.startsWith(start))?.name?.slice(start.length)
    const known = other ? (JSON.parse(other) as Press) : freshPress(name)
    const press: Press = { ...(known ?? { idemKey: idem(), agreed }), at: Date.now() }
    presses.keep(name, press)
    // A third press is a payment of its own, however soon the second one was.
    const end = other || !locks ? undefined : await holdLock(locks, start + JSON.stringify(press))
    return { press, isFirst: !known, end }
  })

/** Answers that have come, by the payments' idempotency keys. */
const replies = new Map<string, unknown>()
onAccountWipe(() => replies.clear())

/** `proof`: takes the place of the question for the password. */
async function send<T>(name: string, press: Press, proof?: { auth_key: string }): Promise<T> {
  const { idemKey, agreed } = press
  const [path, body] = JSON.parse(name) as [string, object]
  const account = getAccountId()
  /** Nothing is open any more; a newer payment that has taken this one's place stays. */
  const close = () => {
    if (presses.read()[name]?.idemKey === idemKey) presses.keep(name, null)
  }
  try {
    const fields = { ...body, ...agreed, idempotency_key: idemKey, ...proof }
    const reply = await api<T>(path, { method: "POST", body: fields, idemKey })
    close()
    replies.set(idemKey, reply)
    return reply
  } catch (error) {
    const failure = error as ApiError
    if (isSettled(failure)) close()
    // Another press of the same payment was answered: here, or in another tab. Whoever reads "no connection" after that
    // presses again, and must not pay a second time.
    else if (replies.has(idemKey)) {
      close()
      return replies.get(idemKey) as T
    } else if (account === getAccountId() && !presses.read()[name] && !failure.code?.startsWith("PASSWORD_"))
      presses.keep(name, press)
    throw error
  }
}

/**
 * The way of everything that costs money: `payOnce("/api/vlm/transfer", { to, amount })`. Whoever reads "no connection"
 * opens the sheet again, or the whole app, and presses once more, to pay once: within ten minutes the same payment is the
 * same request. Another sum or another person is another payment. `agreed`: what the person has agreed to with it, such as
 * a price that may rise. Until an answer comes, what they agreed to first counts: at the new price it would be paid a
 * second time.
 */
export async function payOnce<T>(path: string, body: object, agreed?: object): Promise<T> {
  const name = nameOf(path, body)
  for (const [old, press] of Object.entries(presses.read())) if (isOlder(press, KEEP_MS)) presses.keep(old, null)
  const { press, isFirst, end } = await beginPress(name, agreed)
  try {
    const reply = await send<T>(name, press)
    setTimeout(() => end?.(), DOUBLE_MS)
    return reply
  } catch (error) {
    end?.()
    // The password was asked for and not given: nothing was paid.
    if (isFirst && (error as ApiError).code?.startsWith("PASSWORD_")) presses.keep(name, null)
    throw error
  }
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
 * Whether the next press pays for what the person had agreed to earlier, with a press that got no answer. Whoever has
 * changed the words since has to hear of it.
 */
export function isForEarlierTerms(path: string, body: object, agreed: object): boolean {
  const press = freshPress(nameOf(path, body))
  return press !== undefined && JSON.stringify(press.agreed) !== JSON.stringify(agreed)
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
