import type { ServerTime } from "../../contract/common.ts"
import { Failure } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

/** Sums are whole millionths of the currency: fractions would get lost on the way. */
export const MILLION = 1_000_000

interface BalanceEntry {
  id: number
  user_id: number
  /** Millionths; what was taken is negative. */
  sum: number
  /** What it was for. */
  kind: string
  /** The chat in which it was earned or spent. */
  chat_id?: number
  at: ServerTime
}

interface BalanceRecord {
  id: number
  sum: number
}

/** Everybody can try out what costs something. */
const START = 100 * MILLION

const balances = ({ state }: Pick<Service, "state">) => state.table<BalanceRecord>("balances")
export const balanceEntries = ({ state }: Pick<Service, "state">) => state.table<BalanceEntry>("balance_entries")

/** Millionths. */
export const balanceOf = (app: Service, userId: number): number => balances(app).get(userId)?.sum ?? START

function change(app: Service, { sum, ...more }: Omit<BalanceEntry, "id" | "at">) {
  balances(app).put({ id: more.user_id, sum: balanceOf(app, more.user_id) + sum })
  balanceEntries(app).put({ ...more, sum, id: app.state.nextId("balance_entries"), at: app.clock.stamp() })
  app.sockets.sendTo(more.user_id, "vlm:updated", () => ({ reason: more.kind }))
}

interface Payment {
  /** Millionths, above 0. */
  sum: number
  kind: string
  chat_id?: number
}

export const give = (app: Service, userId: number, payment: Payment) => change(app, { ...payment, user_id: userId })

/** Refuses when the balance doesn't hold as much. */
export function take(app: Service, userId: number, { sum, ...more }: Payment) {
  const held = balanceOf(app, userId)
  if (held < sum) {
    const lacking = { need: sum / MILLION, amount: held / MILLION }
    throw new Failure(402, "Недостаточно USDT VLM на балансе", "NEED_VLM", lacking)
  }
  change(app, { ...more, sum: -sum, user_id: userId })
}
