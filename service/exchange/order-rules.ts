import type { ServerTime } from "../../contract/common.ts"
import type { OrderCan } from "../../contract/p2p.ts"
import type { OrderRecord, Side } from "./order-records.ts"

/** The seller's coins are frozen for it. */
export const isActive = ({ status }: Pick<OrderRecord, "status">) =>
  status === "awaiting_payment" || status === "paid" || status === "disputed"

type Stand = Pick<
  OrderRecord,
  "status" | "confirm_due_at" | "late_until" | "appeal_until" | "decided_by" | "appealed_by" | "lost_by"
>

/** What a side may do now: the one table that the app, the shops' customers and every request go by. */
export function canDo(order: Stand, side: Side, now: ServerTime): OrderCan {
  const { status, confirm_due_at = "", late_until = "", appeal_until = "" } = order
  const isOver = !isActive(order) && status !== "created"
  const canReview = isOver && order.decided_by !== undefined && appeal_until > now
  const both = {
    chat: !isOver || canReview,
    appeal: canReview && order.lost_by === side && !order.appealed_by,
  }
  if (side === "operator") return { ...both, confirm: isActive(order), dispute: status === "paid" }
  const isUnconfirmed = status === "paid" && confirm_due_at <= now
  return {
    ...both,
    pay: status === "awaiting_payment",
    cancel: status === "awaiting_payment",
    dispute: isUnconfirmed || (isOver && late_until > now),
    admit: isUnconfirmed || status === "disputed",
  }
}
