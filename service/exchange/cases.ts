/*
 * Gives moderators their view of a disputed deal and the routes that settle it. Each route for a
 * single case fetches the order through openCase, which also checks the reader's right to it, and
 * the deciding ones test the order's state before any coins move. The moving itself is done by
 * decisions.ts and coins.ts, which change the order and the seller's listing. Staff who connect
 * are told of one waiting case.
 */
import type { OrderMessageReply, P2PCaseInfo, P2PCasesReply } from "../../contract/p2p.ts"
import type { UserRecord } from "../base/accounts.ts"
import { LARGEST_FORM } from "../base/attachments.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { balanceOf, coins, MILLION, readAmount } from "../people/balances.ts"
import { confirmDecision, decide, release, reverse } from "./decisions.ts"
import { listingsTable, statsOf } from "./listing-records.ts"
import { isModerator, messageFile, messageFor, sendMessage } from "./order-chat.ts"
import {
  blockedBuyers,
  messagesOf,
  messagesWithFile,
  type OrderRecord,
  ordersTable,
  purchasesOf,
  type Side,
  salesOf,
} from "./order-records.ts"
import { needsDecision } from "./order-rules.ts"
import { orderFor } from "./order-views.ts"
import { shopOrderOf } from "./shop-records.ts"

const CASE = "/api/p2p/mod/orders/:id{[0-9]+}"
const HISTORY = 20
/** A client that has just connected needs so long until it can open a case. */
const OPENS_MS = 3000

/**
 * lost_by stays undefined when a deal is split, so such a case counts among the disputes but as
 * lost for neither side.
 */
const countsOf = (orders: OrderRecord[], side: Side) => ({
  deals: orders.length,
  completed: orders.filter(({ status }) => status === "completed").length,
  disputes: orders.filter(({ dispute }) => dispute).length,
  disputes_lost: orders.filter(({ lost_by }) => lost_by === side).length,
})

/**
 * Sums are kept in millionths and leave here as coins: 50 000 000 becomes 50. with_this_buyer
 * includes the deal at hand, and is a plain 0 for a shop's order, where comparing null with null
 * would match the seller's other orders without a buyer_id.
 */
function sidesOf(app: Service, readerId: number, order: OrderRecord): P2PCaseInfo["sides"] {
  const { seller_id, buyer_id, merchant } = order
  const sales = salesOf(app)(seller_id)
  const purchases = buyer_id === null ? [order] : purchasesOf(app)(buyer_id)
  const listing = listingsTable(app).get(seller_id)
  const seller = personOf(app, readerId, seller_id)
  const shop = shopOrderOf(app, order.id)
  const buyer = buyer_id === null ? undefined : personOf(app, readerId, buyer_id)
  return {
    seller: {
      ...countsOf(sales, "operator"),
      user: seller,
      since: seller.created_at,
      status: listing?.status ?? "active",
      success_pct: statsOf(app, seller_id).success_pct,
      overdue: sales.filter(({ overdue }) => overdue).length,
      balance: balanceOf(app, seller_id) / MILLION,
      listing: (listing?.held.sum ?? 0) / MILLION,
      with_this_buyer: buyer_id === null ? 0 : sales.filter((sale) => sale.buyer_id === buyer_id).length,
    },
    buyer: {
      ...countsOf(purchases, "customer"),
      ...(buyer
        ? { kind: "user", user: buyer, since: buyer.created_at, blocked: Boolean(blockedBuyers(app).get(buyer.id)) }
        : { kind: "shop", shop: merchant?.name, ip: shop?.ip, devices: shop?.devices.length }),
    },
  }
}

function caseFor(app: Service, readerId: number, order: OrderRecord): P2PCaseInfo {
  const messages = messagesOf(app)(order.id)
  // filter makes a new array, so the reverse() below, which works in place, doesn't turn around
  // the list that purchasesOf returned.
  const others = order.buyer_id === null ? [] : purchasesOf(app)(order.buyer_id).filter(({ id }) => id !== order.id)
  const same = messages.flatMap(({ hash }) => (hash ? messagesWithFile(app)(hash) : []))
  return {
    order: orderFor(app, order, readerId),
    sides: sidesOf(app, readerId, order),
    customer_history: others
      .reverse()
      .slice(0, HISTORY)
      .map(({ id, pay_total_rub, status, dispute }) => ({
        id,
        fiat_total: pay_total_rub,
        status,
        dispute_at: dispute?.at,
      })),
    duplicates: same.filter(({ order_id }) => order_id !== order.id).map(({ order_id }) => ({ order_id })),
    messages: messages.map(messageFor),
  }
}

/** Disputes as the team decides them. */
export function cases(app: Service) {
  const { http, sockets, clock } = app
  const table = ordersTable(app)

  const openCases = (user: UserRecord) =>
    table.filter((order) => isModerator(user, order) && (needsDecision(order) || order.appealed_by !== undefined))
  // A missing order and one that the user may not moderate give the same 404, so the reply doesn't
  // tell which it was. Closed deals open too: each deciding route checks the state itself.
  const openCase = (user: UserRecord, id: unknown) => {
    const order = table.get(Number(id))
    if (!order || !isModerator(user, order)) throw notFound("Спор не найден")
    return order
  }
  const check = (isPossible: boolean) => {
    if (!isPossible) throw new Failure(409, "По этой сделке уже решено иначе", "ORDER_CHANGED")
  }
  const noteOf = (body: Record<string, unknown>) => textOf(body.note, "комментарий", 2000, false)

  http.get(CASE, ({ user, params }): P2PCaseInfo => caseFor(app, user.id, openCase(user, params.id)))
  http.get(
    "/api/p2p/mod/cases",
    ({ user }): P2PCasesReply => ({ cases: openCases(user).map((order) => orderFor(app, order, user.id)) }),
  )

  http.post(`${CASE}/decide`, ({ user, params, body }) => {
    const order = openCase(user, params.id)
    const { action } = body
    if (action !== "release" && action !== "cancel" && action !== "split") throw badInput("Непонятное решение")
    // A second decision on the same deal ends here with 409, so its coins aren't handed out twice.
    check(needsDecision(order))
    // More may have been frozen for a late payment since.
    if (body.frozen !== undefined && readAmount(body.frozen) !== order.held.sum) {
      // Say the screen showed 4 coins and 3 more were frozen since: 4 000 000 isn't 7 000 000, so
      // the moderator must decide anew, knowing the new sum.
      throw new Failure(409, `Заморожено уже ${coins(order.held.sum)}: решите ещё раз`, "ORDER_CHANGED")
    }
    decide(app, order, action, noteOf(body))
    // Read only after decide, because giveBack may just have put a listing with the returned coins
    // in it. Spreading a record read earlier would write the old hold back and lose them.
    const listing = listingsTable(app).get(order.seller_id)
    if (body.suspend_operator === true && listing) listingsTable(app).put({ ...listing, status: "off", online: false })
    const buyer = order.buyer_id ?? shopOrderOf(app, order.id)?.ip
    if (body.block_customer === true && buyer) blockedBuyers(app).put({ id: buyer })
  })
  http.post(`${CASE}/force-release`, ({ user, params, body }) => {
    const order = openCase(user, params.id)
    // When nothing is held any more, release has to freeze the full amount again, and throws 409
    // before it touches anything if listing and balance together don't cover it.
    check(order.status === "cancelled" || order.status === "expired")
    release(app, order, { by: "moderator", note: noteOf(body) })
  })
  http.post(`${CASE}/reverse`, ({ user, params, body }) => {
    const order = openCase(user, params.id)
    // Undoes automatic verdicts only, and each once: conclude sets decided_by to moderator and the
    // status to cancelled, so a repeat fails here.
    check(order.status === "completed" && order.kind === "buy" && order.decided_by === "auto")
    reverse(app, order, noteOf(body))
  })
  http.post(`${CASE}/close-appeal`, ({ user, params, body }) => {
    const order = openCase(user, params.id)
    check(order.appealed_by !== undefined && order.status !== "disputed")
    confirmDecision(app, order, noteOf(body))
  })

  http.post(
    `${CASE}/messages`,
    async ({ user, params, form }): Promise<OrderMessageReply> => {
      if (!form) throw badInput("Нужна форма с сообщением")
      return { message: await sendMessage(app, openCase(user, params.id), "moderator", form, user.id) }
    },
    { limit: LARGEST_FORM },
  )
  http.get(`${CASE}/files/:message{[0-9]+}`, ({ user, params }) =>
    messageFile(app, openCase(user, params.id), params.message),
  )

  // No screen lists the cases: the one that waits longest is announced.
  sockets.onConnect(({ user, session }) => {
    const [next] = user.staff ? openCases(user) : []
    if (!next) return
    const notice = { text: `Спор по сделке #${next.id} ждёт решения`, order_id: next.id, case: true }
    // Goes to the new session alone, so the user's other open sessions don't hear of the same case
    // again.
    clock.after(OPENS_MS, () => sockets.sendTo(user.id, "p2p:notice", () => notice, { onlySession: session.id }))
  })
}
