import type { CaseDecision } from "../../contract/p2p.ts"
import { HOUR, MINUTE } from "../base/clock.ts"
import { Failure } from "../base/failure.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { canFreeze, freezeFor, giveBack, payOut, takeBack } from "./coins.ts"
import { notify, partiesOf } from "./order-chat.ts"
import { messagesOf, type OrderMessageRecord, type OrderRecord, type Side } from "./order-records.ts"
import { EVIDENCE_MIN } from "./order-rules.ts"
import { finish, keep } from "./orders.ts"
import { dropShares } from "./referral-shares.ts"

interface Verdict {
  by: "auto" | "moderator"
  /** Whose case was found wrong; nobody's when each gets half. */
  lost_by?: Side
  note: string
}

/** The coins have been moved; both sides read why. */
function conclude(app: Service, order: OrderRecord, status: "completed" | "cancelled", { by, lost_by, note }: Verdict) {
  Object.assign(order, {
    decided_by: by,
    lost_by,
    resolution_note: note || undefined,
    appealed_by: undefined,
    late_until: undefined,
    appeal_until: app.clock.stamp(RULES.p2p.late_hours * HOUR),
  })
  const result = !lost_by
    ? "монеты поделены пополам"
    : lost_by === "operator"
      ? "в пользу покупателя"
      : "в пользу продавца"
  finish(app, order, status, `Спор решён: ${result}.${note && ` ${note}`}`)
  for (const userId of partiesOf(order)) notify(app, userId, order, `Спор по сделке #${order.id} решён: ${result}`)
}

export function release(app: Service, order: OrderRecord, verdict: Pick<Verdict, "by" | "note">) {
  // The button names what is frozen, and the whole amount when nothing is. A shop's order is paid whole or not at all.
  if (order.kind === "proc" || order.held.sum === 0) {
    // A part of them, frozen for a deal that stays closed, would never come back.
    if (!canFreeze(app, order)) throw new Failure(409, "У продавца не хватает монет: замораживать больше нечего")
    freezeFor(app, order)
  }
  payOut(app, order)
  conclude(app, order, "completed", { ...verdict, lost_by: "operator" })
}

export function decide(app: Service, order: OrderRecord, action: CaseDecision["action"], note: string) {
  if (action === "release") return release(app, order, { by: "moderator", note })
  if (action === "split") {
    if (order.kind !== "buy" || order.held.sum === 0) throw new Failure(409, "Эту сделку нельзя поделить")
    payOut(app, order, Math.floor(order.held.sum / 2))
  }
  const status = action === "split" ? "completed" : "cancelled"
  giveBack(app, order)
  conclude(app, order, status, { by: "moderator", lost_by: action === "split" ? undefined : "customer", note })
}

/** Takes back what was decided without a moderator. */
export function reverse(app: Service, order: OrderRecord, note: string) {
  takeBack(app, order)
  dropShares(app, order)
  conclude(app, order, "cancelled", { by: "moderator", lost_by: "customer", note })
}

export function confirmDecision(app: Service, order: OrderRecord, note: string) {
  Object.assign(order, { appealed_by: undefined, appeal_until: undefined })
  if (note) order.resolution_note = note
  keep(app, order, `Решение оставлено в силе.${note && ` ${note}`}`)
  for (const userId of partiesOf(order)) notify(app, userId, order, `Решение по сделке #${order.id} оставлено в силе`)
}

/** Whatever the seller says after the receipt answers it, and a statement does so also when it was there before. */
function hasAnswered(app: Service, order: OrderRecord, receipt: OrderMessageRecord): boolean {
  const { at, opened_by } = order.dispute!
  if (opened_by === "operator" && at > receipt.created_at) return true
  const said = messagesOf(app)(order.id).filter(({ sender }) => sender === "operator")
  return said.some(
    ({ id, kind, created_at }) => id > receipt.id || (kind === "statement" && created_at >= (order.paid_at ?? at)),
  )
}

/** A seller who says nothing to the buyer's receipt has lost, unless a moderator is on the way. */
export function decideSilence(app: Service, order: OrderRecord) {
  if (order.status !== "disputed" || order.mod_invited) return
  // The first one: who has answered it doesn't lose to another that comes at night.
  const receipt = messagesOf(app)(order.id).find(({ kind }) => kind === "receipt")
  if (!receipt || hasAnswered(app, order, receipt)) return
  const asked = [receipt.created_at, order.dispute!.at].sort().at(-1)!
  if (asked > app.clock.stamp(-EVIDENCE_MIN * MINUTE)) return
  if (freezeFor(app, order)) release(app, order, { by: "auto", note: "Продавец не ответил на чек покупателя." })
}
