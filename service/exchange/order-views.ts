import type { OrderReply, P2PMessage, P2POrder } from "../../contract/p2p.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { MILLION } from "../people/balances.ts"
import { messageFor } from "./order-chat.ts"
import { messagesOf, type OrderRecord, type Side } from "./order-records.ts"
import { canDo } from "./order-rules.ts"

export const sideOf = (order: OrderRecord, userId: number): Side | null =>
  order.seller_id === userId ? "operator" : order.buyer_id === userId ? "customer" : null

/** An order as one of its two sides may see it, or a moderator. */
export function orderFor(app: Service, order: OrderRecord, userId: number): P2POrder {
  const { seller_id, buyer_id, sum, held, paid_out, terms, seen, ...more } = order
  const { method_id, merchant_id, late_until, overdue, lost_by, closed_at, released, ...shown } = more
  const side = sideOf(order, userId)
  const last = messagesOf(app)(order.id).at(-1)
  const buyer = buyer_id === null ? null : personOf(app, userId, buyer_id)
  return {
    ...shown,
    merchant: side ? undefined : shown.merchant,
    amount_usdt: sum / MILLION,
    payout_amount: paid_out === undefined ? undefined : paid_out / MILLION,
    pay_window_min: RULES.p2p.pay_window_min,
    confirm_window_min: RULES.p2p.confirm_window_min,
    now: app.clock.stamp(),
    warning:
      side === "operator" && overdue && shown.status === "paid"
        ? "Вы не подтвердили вовремя: покупатель может открыть спор. Две такие сделки подряд — и вы сняты с линии."
        : undefined,
    frozen: held.sum / MILLION,
    operator: { user: personOf(app, userId, seller_id), terms },
    buyer: buyer && { id: buyer.id, username: buyer.username },
    seen_at: seen[userId],
    last_message: last && {
      text: last.text ?? last.file?.name,
      sender: last.sender,
      mine: last.user_id === userId,
      at: last.created_at,
    },
    can: side
      ? canDo(order, side, app.clock.stamp())
      : { chat: true, force_release: order.status === "cancelled" || order.status === "expired" },
  }
}

export function orderReply(app: Service, order: OrderRecord, userId: number): OrderReply {
  const messages: P2PMessage[] = messagesOf(app)(order.id).map(messageFor)
  return { order: orderFor(app, order, userId), role: sideOf(order, userId)!, messages }
}
