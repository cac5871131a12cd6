/*
 * Moves an order through its states and keeps its coins, chat and notifications in step. What a
 * party asks for comes in through act, which checks it against canDo and then runs the matching
 * entry of ACTIONS; what falls due by time comes in through passDeadline. Both change the order
 * record in place and leave it to keep to store it. An order ends by way of close, which moves the
 * coins first and then calls finish.
 */
import { fmtRubExact } from "../../client/src/wallet/shared/money.ts"
import type { OrderAction, P2PSender } from "../../contract/p2p.ts"
import { HOUR, MINUTE } from "../base/clock.ts"
import { Failure } from "../base/failure.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { coins, needVlm } from "../people/balances.ts"
import { freezeFor, giveBack, payOut } from "./coins.ts"
import { listingsTable } from "./listing-records.ts"
import { addMessage, callModerators, notify, partiesOf } from "./order-chat.ts"
import { isActive, type OrderRecord, ordersTable, type Side, salesOf } from "./order-records.ts"
import { canDo } from "./order-rules.ts"
import { shareSale } from "./referral-shares.ts"

/**
 * Keeps what has changed, writes it into the chat and tells both sides. A shop's customer reads the note too, and knows
 * nothing of coins.
 */
export function keep(app: Service, order: OrderRecord, note: string) {
  // Callers assign their changes to the record beforehand, so one put stores them together with
  // the new time.
  order.updated_at = app.clock.stamp()
  ordersTable(app).put(order)
  addMessage(app, order, { sender: "system", text: note })
  // Only the id goes out: a client has to fetch the order to see what changed.
  app.sockets.sendTo(partiesOf(order), "p2p:order", () => ({ id: order.id }))
}

/**
 * What an accepted offer writes into an order. The field names are those of OrderRecord, so
 * takeSeller can assign the whole set at once.
 */
export type Terms = Pick<
  OrderRecord,
  "seller_id" | "sum" | "pay_total_rub" | "percent" | "terms" | "requisites" | "method_id" | "payer"
>

/** The buyer has agreed to a seller's terms: from now on the coins wait for their payment. */
export function takeSeller(app: Service, order: OrderRecord, terms: Terms) {
  const expires_at = app.clock.stamp(RULES.p2p.pay_window_min * MINUTE)
  // The terms go onto the order before freezeFor runs, because the order is all that it is handed:
  // the seller and the sum must be there already.
  Object.assign(order, terms, { status: "awaiting_payment", expires_at })
  freezeFor(app, order)
  keep(app, order, `Сумма зарезервирована. Ждём перевод: ${fmtRubExact(order.pay_total_rub)}.`)
  notify(app, order.seller_id, order, `Новая сделка #${order.id}: вам переведут ${fmtRubExact(order.pay_total_rub)}`)
}

/**
 * The ways in which an order ends. In close only "completed" pays the coins out; the other two
 * give them back.
 */
type Outcome = "completed" | "cancelled" | "expired"

/** Ends an order whose coins have been moved. */
export function finish(app: Service, order: OrderRecord, status: Outcome, note: string) {
  // Comes before the look at the seller's sales below, where this order must no longer count as
  // active.
  order.status = status
  order.closed_at = app.clock.stamp()
  keep(app, order, note)
  // Sold out, and nothing can come back any more.
  const listing = listingsTable(app).get(order.seller_id)
  // A listing with nothing left still stays up while one of its sales is active, since cancelling
  // that sale would bring coins back.
  if (listing?.listed && listing.held.sum === 0 && !salesOf(app)(listing.id).some(isActive)) {
    listingsTable(app).put({ ...listing, listed: false })
  }
  // Computes from order.paid_out, so the payout has to come first; a missing paid_out counts as 0.
  if (status === "completed") shareSale(app, order)
}

function close(app: Service, order: OrderRecord, status: Outcome, note: string) {
  // The coins move before finish runs, because finish decides by what the listing holds whether to
  // take it down.
  if (status === "completed") payOut(app, order)
  else giveBack(app, order)
  finish(app, order, status, note)
}

function notifyOthers(app: Service, order: OrderRecord, by: P2PSender, text: string) {
  // Whoever acted needs no notice. For "system" and "merchant" this is null, so nobody is left
  // out.
  const who = by === "operator" ? order.seller_id : by === "customer" ? order.buyer_id : null
  for (const userId of partiesOf(order)) if (userId !== who) notify(app, userId, order, text)
}

function openDispute(app: Service, order: OrderRecord, by: P2PSender, note: string) {
  // Must be read before the status becomes "disputed". A late dispute reopens an order whose coins
  // have already gone back, so they have to be frozen again.
  const isLate = !isActive(order)
  // Whatever was sold or spent since is missing: it can't be handed out before it is there again.
  if (isLate) freezeFor(app, order)
  order.dispute = { ...(isLate && { kind: "late" }), note, opened_by: by, at: app.clock.stamp() }
  Object.assign(order, { status: "disputed", late_until: undefined, closed_at: undefined })
  keep(app, order, "Открыт спор. Приложите в чате чек или выписку: решение примет модератор.")
  notifyOthers(app, order, by, `По сделке #${order.id} открыт спор`)
  callModerators(app, order, `Спор по сделке #${order.id} ждёт решения`)
}

/**
 * The entries don't check whether the action is allowed: act does that before it calls them. An
 * action without an entry is refused there.
 */
const ACTIONS: Partial<Record<OrderAction, (app: Service, order: OrderRecord, by: P2PSender, note: string) => void>> = {
  pay(app, order) {
    // Leaving "awaiting_payment" stops the order from expiring. From now on passDeadline measures
    // by confirm_due_at and paid_at.
    Object.assign(order, {
      status: "paid",
      paid_at: app.clock.stamp(),
      confirm_due_at: app.clock.stamp(RULES.p2p.confirm_window_min * MINUTE),
    })
    keep(app, order, "Покупатель отметил оплату.")
    const total = fmtRubExact(order.pay_total_rub)
    notify(app, order.seller_id, order, `Сделка #${order.id}: покупатель отметил оплату. Проверьте, пришло ли ${total}`)
  },
  confirm(app, order) {
    // What could be frozen stays frozen; the rest has to be there first.
    if (!freezeFor(app, order)) throw needVlm(order.sum - order.held.sum, order.sum)
    // Only a confirmation in time clears the strikes. This is done before close, since finish may
    // write the same listing, and putting an older copy afterwards would undo that.
    const listing = listingsTable(app).get(order.seller_id)
    if (listing?.strikes && !order.overdue) listingsTable(app).put({ ...listing, strikes: 0 })
    close(app, order, "completed", "Перевод подтверждён, сделка завершена.")
    notify(app, order.buyer_id, order, `Сделка #${order.id} завершена: вам зачислено ${coins(order.paid_out!)}`)
  },
  dispute: openDispute,
  admit(app, order) {
    // The payment page lies in a frame of the shop's, which can have its customer press this unseen.
    if (order.kind === "proc") order.late_until = app.clock.stamp(RULES.p2p.late_hours * HOUR)
    close(app, order, "cancelled", "Покупатель сообщил, что не переводил деньги. Сделка отменена.")
    notify(app, order.seller_id, order, `Сделка #${order.id} отменена: покупатель не платил`)
  },
  cancel(app, order) {
    // Leaves time for a late dispute. It is set before close, which stores the record.
    order.late_until = app.clock.stamp(RULES.p2p.late_hours * HOUR)
    close(app, order, "cancelled", "Покупатель отменил сделку.")
    notify(app, order.seller_id, order, `Сделка #${order.id} отменена покупателем`)
  },
  invite(app, order, by) {
    // From here on passDeadline returns before it looks at any deadline.
    order.mod_invited = true
    keep(app, order, "Приглашён модератор. До его решения время не идёт.")
    notifyOthers(app, order, by, `В сделку #${order.id} приглашён модератор`)
    callModerators(app, order, `В сделку #${order.id} позвали модератора`)
  },
  appeal(app, order, by, text) {
    order.appealed_by = by
    // The party's own words enter the chat under their name, ahead of the system's note.
    addMessage(app, order, { sender: by, text })
    keep(app, order, "Решение обжаловано: его пересмотрит модератор.")
    notifyOthers(app, order, by, `Решение по сделке #${order.id} обжаловано: его пересмотрит модератор`)
    callModerators(app, order, `Решение по сделке #${order.id} обжаловано`)
  },
}

/** Every way to change an order ends here, whoever asks. `by`: a shop speaks for its customer. */
export function act(
  app: Service,
  order: OrderRecord,
  side: Side,
  action: OrderAction,
  note = "",
  by: P2PSender = side,
) {
  const run = ACTIONS[action]
  // The right to act is asked for at this very moment, so a press from an outdated page ends in a
  // 409 and changes nothing.
  if (!run || !canDo(order, side, app.clock.stamp())[action]) {
    const isTooLate = action === "pay" && order.status === "expired"
    const text = isTooLate ? "Время на оплату вышло. Если перевели деньги — откройте спор" : "Сделка уже изменилась"
    throw new Failure(409, text, "ORDER_CHANGED")
  }
  run(app, order, by, note)
}

function expire(app: Service, order: OrderRecord) {
  order.late_until = app.clock.stamp(RULES.p2p.late_hours * HOUR)
  close(app, order, "expired", "Время на оплату вышло.")
  const text = `Сделка #${order.id} истекла: покупатель не отметил оплату вовремя`
  for (const userId of partiesOf(order)) notify(app, userId, order, text)
}

function missConfirmation(app: Service, order: OrderRecord) {
  // Keeps passDeadline from counting the same order twice, and confirm from clearing the strikes
  // when this order is confirmed after all.
  order.overdue = true
  keep(app, order, "Перевод не подтверждён вовремя.")
  notify(app, order.buyer_id, order, `Сделка #${order.id}: продавец не подтвердил вовремя, можно открыть спор`)
  const listing = listingsTable(app).get(order.seller_id)
  if (!listing) return
  // Were the limit 3, a listing with 2 strikes would reach it, go offline and start again from 0;
  // one with 1 would be stored with 2 and stay as it is.
  const strikes = listing.strikes + 1
  const isOut = strikes >= RULES.p2p.overdue_strikes
  listingsTable(app).put({ ...listing, strikes: isOut ? 0 : strikes, online: listing.online && !isOut })
  if (isOut) notify(app, listing.id, order, "Вы сняты с линии: несколько сделок подряд без подтверждения")
}

/** What falls due without anybody's press. With a moderator invited time stands still. */
export function passDeadline(app: Service, order: OrderRecord) {
  // What was missing when a late payment was disputed is there again.
  if (order.status === "disputed") freezeFor(app, order)
  // Stands after the freezing above, so missing coins are still collected for a dispute that a
  // moderator has joined.
  if (order.mod_invited) return
  const now = app.clock.stamp()
  if (order.status === "awaiting_payment" && order.expires_at! <= now) expire(app, order)
  if (order.status !== "paid") return
  if (!order.overdue && order.confirm_due_at! <= now) missConfirmation(app, order)
  // The moment before which a payment must have been marked for a dispute to open by itself. Were
  // the wait 60 minutes, one marked at 12:00 would be disputed from 13:00 on.
  const asked = app.clock.stamp(-RULES.p2p.auto_dispute_min * MINUTE)
  if (order.paid_at! <= asked) openDispute(app, order, "system", "")
}
