import type { Message } from "@contract/message.ts"
import { parseServerTime } from "../base/dates.ts"
import { type Quoting, removeMessages } from "./remove-messages.ts"

/** Timers that wait for longer fire at once. */
export const LONGEST_WAIT_MS = 2 ** 31 - 1

type Expiring = Pick<Message, "expires_at">

const expiries = new WeakMap<Expiring, number>()

/** When a message deletes itself, in milliseconds since 1970; never, for most. */
export function expiryOf(message: Expiring): number {
  if (!message.expires_at) return Number.POSITIVE_INFINITY
  let time = expiries.get(message)
  if (time === undefined) {
    time = parseServerTime(message.expires_at)?.getTime() ?? Number.POSITIVE_INFINITY
    expiries.set(message, time)
  }
  return time
}

export const isExpired = (message: Expiring, now = Date.now()): boolean => expiryOf(message) <= now

/** What this device keeps without those that have deleted themselves: nobody took them out when their time came. */
export function withoutExpired<T extends Quoting & Expiring>(list: T[]): T[] {
  const expired = new Set(list.flatMap((message) => (isExpired(message) ? message.id : [])))
  return expired.size > 0 ? removeMessages(list, (id) => expired.has(id)) : list
}
