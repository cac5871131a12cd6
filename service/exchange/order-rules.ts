import type { ServerTime } from "../../contract/common.ts"
import type { OrderCan } from "../../contract/p2p.ts"
import { isActive, type OrderRecord, type Side } from "./order-records.ts"

/** Minutes within which a side has to answer the other's proof in a dispute. */
export const EVIDENCE_MIN = 120

/** A moderator has to decide. */
export const needsDecision = (order: Pick<OrderRecord, "status" | "mod_invited">) =>
  order.status === "disputed" || (order.mod_invited === true && isActive(order))

type Stand = Pick<
  OrderRecord,
  | "status"
  | "kind"
  | "confirm_due_at"
  | "late_until"
  | "appeal_until"
  | "decided_by"
  | "appealed_by"
  | "lost_by"
  | "mod_invited"
>

/** What a side may do now: the one table that the app, the shops' customers and every request go by. */
export function canDo(order: Stand, side: Side, now: ServerTime): OrderCan {
  const { status, confirm_due_at = "", late_until = "", appeal_until = "" } = order
  const isOver = !isActive(order) && status !== "created"
  const canReview = isOver && order.decided_by !== undefined && appeal_until > now
  const isModerated = order.mod_invited === true && isActive(order)
  const both = {
    chat: !isOver || canReview,
    appeal: canReview && !order.appealed_by && (order.lost_by === undefined || order.lost_by === side),
    invite: isActive(order) && !isModerated,
  }
  // With a moderator invited each can still end it, in the other's favour.
  if (side === "operator") return { ...both, confirm: isActive(order), dispute: status === "paid" && !isModerated }
  const isUnconfirmed = status === "paid" && !isModerated && confirm_due_at <= now
  // A shop's customer can say so at any time, on the payment page.
  const canAdmitPaid = isUnconfirmed || isModerated || order.kind === "proc"
  return {
    ...both,
    pay: status === "awaiting_payment",
    cancel: status === "awaiting_payment",
    dispute: isUnconfirmed || (isOver && late_until > now),
    admit: status === "disputed" || (status === "paid" && canAdmitPaid),
  }
}
