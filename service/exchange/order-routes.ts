import type { OrderAction, OrderMessageReply, OrderReply } from "../../contract/p2p.ts"
import { LARGEST_FORM } from "../base/attachments.ts"
import { badInput, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { decideSilence } from "./decisions.ts"
import { messageFile, sendMessage } from "./order-chat.ts"
import { activeOrders, ordersTable } from "./order-records.ts"
import { orderReply, sideOf } from "./order-views.ts"
import { act, passDeadline } from "./orders.ts"
import { payShares } from "./referral-shares.ts"

const ORDER = "/api/p2p/orders/:id{[0-9]+}"
/** By the last part of their path. */
const ACTIONS: Record<string, OrderAction> = {
  paid: "pay",
  confirm: "confirm",
  dispute: "dispute",
  admit: "admit",
  cancel: "cancel",
  appeal: "appeal",
  invite: "invite",
}
const TIME = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/

/** Deals as their two sides see them. */
export function orders(app: Service) {
  const { http, clock, sockets } = app
  const table = ordersTable(app)

  const openOrder = (userId: number, id: unknown) => {
    const order = table.get(Number(id))
    const side = order && sideOf(order, userId)
    if (!side) throw notFound("Сделка не найдена")
    return { order, side }
  }

  http.get(ORDER, ({ user, params }): OrderReply => orderReply(app, openOrder(user.id, params.id).order, user.id))

  http.post(
    `${ORDER}/messages`,
    async ({ user, params, form }): Promise<OrderMessageReply> => {
      const { order, side } = openOrder(user.id, params.id)
      if (!form) throw badInput("Нужна форма с сообщением")
      return { message: await sendMessage(app, order, side, form, user.id) }
    },
    { limit: LARGEST_FORM },
  )
  http.get(`${ORDER}/files/:message{[0-9]+}`, ({ user, params }) =>
    messageFile(app, openOrder(user.id, params.id).order, params.message),
  )

  http.post(`${ORDER}/seen`, ({ user, params, body }) => {
    const { order } = openOrder(user.id, params.id)
    const at = String(body.at)
    if (!TIME.test(at)) throw badInput("Непонятное время")
    if (at <= (order.seen[user.id] ?? "")) return
    // Never later than now: a mark in the future would hide what is still to come.
    order.seen[user.id] = [at, clock.stamp()].sort()[0]!
    table.put(order)
    sockets.sendTo(user.id, "p2p:order", () => ({ id: order.id }))
  })

  for (const [path, action] of Object.entries(ACTIONS)) {
    http.post(`${ORDER}/${path}`, ({ user, params, body }): OrderReply => {
      const { order, side } = openOrder(user.id, params.id)
      const isAppeal = action === "appeal"
      act(app, order, side, action, textOf(body.note, "пояснение", isAppeal ? 1000 : 2000, isAppeal))
      return orderReply(app, order, user.id)
    })
  }

  clock.everySecond(() => {
    for (const order of activeOrders(app)) {
      passDeadline(app, order)
      decideSilence(app, order)
    }
    payShares(app)
  })
}
