import type { Priced, Repeated } from "@contract/common.ts"
import { hmac } from "@noble/hashes/hmac.js"
import { sha256 } from "@noble/hashes/sha2.js"
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js"
import { keptRequests } from "@/conversation/shared/kept-requests.ts"
import { findKeys, readJson, writeKey } from "@/core/base/storage.ts"
import { ApiError, api, newSendId as idem } from "@/core/net/api.ts"
import { isAnswered, isSettled, orAnew } from "@/core/net/one-effect.ts"
import { getAccountId } from "@/core/net/session.ts"
import { heldIdentity } from "@/core/vault/key-store.ts"
import { noTrace } from "@/core/vault/lock-config.ts"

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
const isOlder = ({ at }: Pick<Press, "at">, ms: number) => Math.abs(Date.now() - at) > ms

// The next start has to know of an open payment in no-trace mode, too. The device keeps no sum and no name of it then, only
// the request's key, under a hash that nobody can make without the account's own.
const TRACES = /^vm_paid_/
function traceOf(name: string): string | undefined {
  const secret = noTrace() && heldIdentity()
  return secret ? `vm_paid_${bytesToHex(hmac(sha256, secret, utf8ToBytes(name)))}` : undefined
}

function keep(name: string, press: Press | null): void {
  presses.keep(name, press)
  const trace = traceOf(name)
  if (trace) writeKey(trace, press && JSON.stringify({ idemKey: press.idemKey, at: press.at }))
}

/** `agreed` stands in for the words of a press that has left only its trace. */
function findPress(name: string, agreed?: object): Press | undefined {
  const trace = traceOf(name)
  const left = trace && readJson<Press>(trace)
  return presses.read()[name] ?? (left ? { ...left, agreed } : undefined)
}

function freshPress(name: string, agreed?: object): Press | undefined {
  const press = findPress(name, agreed)
  return press && !isOlder(press, AGAIN_MS) ? press : undefined
}

function dropOld(): void {
  for (const [name, press] of Object.entries(presses.read())) if (isOlder(press, KEEP_MS)) presses.keep(name, null)
  for (const key of findKeys(TRACES)) if (isOlder(readJson<Press>(key)!, KEEP_MS)) writeKey(key, null)
}

/** `proof`: takes the place of the question for the password. */
async function send<T>(name: string, { idemKey, agreed }: Press, proof?: { auth_key: string }): Promise<T> {
  const [path, body] = JSON.parse(name) as [string, object]
  /** A newer payment that has taken this one's place stays. */
  const close = () => {
    if (findPress(name)?.idemKey === idemKey) keep(name, null)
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

/** What the person reads when the service knows the request by other words, and this device doesn't know them any more. */
const OTHER_WORDS = "Такой платёж уже отправлялся, его ответ потерялся. Прежде чем платить снова, проверьте историю"

const wordsOf = ({ expected_price: _, ...words }: Priced = {}) => JSON.stringify(words)

async function pay<T, W extends object>(name: string, agreed?: W): Promise<Paid<T, W>> {
  dropOld()
  const known = freshPress(name, agreed)
  const press = { ...(known ?? { idemKey: idem(), agreed }), at: Date.now() }
  keep(name, press)
  try {
    const reply = send<Paid<T, W>>(name, press)
    if (!known) return await reply
    const first = (known.agreed ?? {}) as W
    const earlier = wordsOf(first) === wordsOf(agreed) ? undefined : first
    return await orAnew(
      reply.then((answer) => ({ ...answer, earlier })),
      () => pay(name, agreed),
    )
  } catch (error) {
    const { code = "" } = error as ApiError
    if (code === "OTHER_REQUEST") throw new ApiError(OTHER_WORDS, { status: 409, code })
    // The password was asked for and not given: nothing was paid, unless another tab has pressed since.
    const isOnlyOne = !known && findPress(name)?.at === press.at
    if (isOnlyOne && code.startsWith("PASSWORD_")) keep(name, null)
    throw error
  }
}

/** The longest time between the two presses of a double click. The first one may be answered before the second. */
const DOUBLE_MS = 600
/** This page's payments, until a moment after their answer. */
const underway = new Map<string, Promise<unknown>>()

/** `earlier`: the words that went out, where the person has changed them since a press that got no answer. */
export type Paid<T, W extends object = object> = T & Repeated & { earlier?: W }

/**
 * The way of everything that costs money: `payOnce("/api/vlm/transfer", { to, amount })`. Whoever reads "no connection"
 * opens the sheet again, or the whole app, and presses once more, to pay once: within ten minutes the same payment is the
 * same request. Another sum or another person is another payment. `agreed`: what the person has agreed to with it, such as
 * a price that may rise, or words. Until an answer comes, what they agreed to first counts: at the new price it would be
 * paid a second time. Who asks for words has to tell of `earlier` ones.
 */
export function payOnce<T, W extends object = object>(path: string, body: object, agreed?: W): Promise<Paid<T, W>> {
  const name = nameOf(path, body)
  const mine = `${getAccountId()} ${name}`
  const running = underway.get(mine)
  if (running) return running as Promise<Paid<T, W>>
  const payment = pay<T, W>(name, agreed)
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

/** The person knows by other ways what came of it: the same payment from now on is a new one. */
export function forgetPayment(idemKey: string): void {
  for (const [name, press] of Object.entries(presses.read())) if (press.idemKey === idemKey) keep(name, null)
}

/** A payment that nobody has heard of since. */
export interface OpenPayment<B, T> {
  body: B
  idemKey: string
  /** The person has pressed just now, and may not be asked for it again. */
  isFresh: boolean
  /** The same request once more. */
  repeat(proof?: { auth_key: string }): Promise<T>
}

export const openPayments = <B, T>(path: string): OpenPayment<B, T>[] =>
  Object.entries(presses.read()).flatMap(([name, press]) => {
    const [at, body] = JSON.parse(name) as [string, B]
    if (at !== path || isOlder(press, KEEP_MS)) return []
    return [
      {
        body,
        idemKey: press.idemKey,
        isFresh: !isOlder(press, AGAIN_MS),
        repeat: (proof) => send<T>(name, press, proof),
      },
    ]
  })
