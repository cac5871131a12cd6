/*
 * Serves the payment page of a shop's order, where a device token in a header takes the place of a
 * login. Each request passes through open, which finds the two records and tells whether the
 * device is let in; actions, messages and files go through enter, which refuses a device that
 * isn't. Accepting an offer or claiming with the right code adds the device to the shop's record.
 * The changes to the order itself are made by takeSeller and act.
 */
import { randomInt } from "node:crypto"
import type { ServerTime } from "../../contract/common.ts"
import type { OrderAction, OrderMessageReply } from "../../contract/p2p.ts"
import type { PayOrder, PayReply, PayView } from "../../contract/pay.ts"
import { LARGEST_FORM } from "../base/attachments.ts"
import { isoTime, timeMs } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import type { OpenCall } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { offersOver, readTerms } from "./offers.ts"
import { messageFile, messageFor, sendMessage } from "./order-chat.ts"
import { blockedBuyers, messagesOf, type OrderRecord, ordersTable } from "./order-records.ts"
import { canDo } from "./order-rules.ts"
import { act, takeSeller } from "./orders.ts"
import { type ShopOrder, shopOrders } from "./shop-records.ts"

/**
 * The id is that of the ShopOrder, not the number of the deal.
 */
const ORDER = "/api/pay/o/:id"
/**
 * 32 bytes written as lowercase hex digits.
 */
const DEVICE = /^[0-9a-f]{64}$/
const MAX_WRONG = 5
const CLOSED_MS = 15 * 60_000
/** By the last part of their path. */
const ACTIONS: Record<string, OrderAction> = {
  paid: "pay",
  cancel: "cancel",
  admit: "admit",
  dispute: "dispute",
  appeal: "appeal",
  invite: "invite",
}

/**
 * Lets undefined through, so that a time which isn't set stays out of the reply.
 */
const asIso = (time: ServerTime | undefined) => time && isoTime(timeMs(time))

/**
 * A device that isn't in gets the basic facts and an empty "can". For the others the later spread
 * replaces "can"; where the shop handles disputes, the right to open one appears as ask_shop,
 * because the dispute route refuses it.
 */
function payOrderFor(app: Service, shop: ShopOrder, order: OrderRecord, isIn: boolean): PayOrder {
  const { dispute_mode } = shop
  const { dispute, admit, appeal, invite } = canDo(order, "customer", app.clock.stamp())
  const isTaken = order.status !== "created"
  return {
    id: order.id,
    status: order.status,
    amount_rub: order.amount_rub,
    pay_total_rub: order.pay_total_rub,
    percent: order.percent,
    description: shop.description,
    return_url: shop.return_url,
    dispute_mode,
    now: isoTime(app.clock.now()),
    can: {},
    ...(isIn && {
      mod_invited: order.mod_invited,
      decided_by: order.decided_by === "moderator" ? "moderator" : undefined,
      resolution_note: order.resolution_note,
      appeal_until: asIso(order.appeal_until),
      ...(isTaken && { requisites: order.requisites, operator: { terms: order.terms } }),
      expires_at: asIso(order.expires_at),
      can: { admit, appeal, invite, ...(dispute_mode ? { ask_shop: dispute } : { dispute }) },
    }),
  }
}

/** The page on which a shop's customer pays without an account. */
export function payRoutes(app: Service) {
  const { http, clock } = app
  const table = shopOrders(app)

  const open = ({ params, header }: OpenCall) => {
    const shop = table.get(params.id ?? "")
    const order = shop && ordersTable(app).get(shop.order_id)
    if (!order) throw notFound("Заказ не найден")
    const device = header("x-device") ?? ""
    if (!DEVICE.test(device)) throw badInput("Страница устарела — откройте её заново")
    // Until a seller is chosen every device counts as in; after that only the listed ones do.
    return { shop, order, device, isIn: order.status === "created" || shop.devices.includes(device) }
  }
  const enter = (call: OpenCall) => {
    const found = open(call)
    if (!found.isIn) throw forbidden("Оплата начата на другом устройстве: нужен код")
    return found
  }
  // Whatever the caller has changed in the shop record is stored in the same put. The Set keeps a
  // device from being listed twice.
  const letIn = (shop: ShopOrder, device: string, ip: string) =>
    table.put({ ...shop, ip, devices: [...new Set([...shop.devices, device])] })
  // Shows the order as to a device that is in, so call it only once that is settled.
  const replyFor = (shop: ShopOrder, order: OrderRecord): PayReply => ({
    order: payOrderFor(app, shop, order, true),
    messages: messagesOf(app)(order.id).map(messageFor),
  })

  http.open.get(ORDER, (call): PayView => {
    const { shop, order, isIn } = open(call)
    const { pay_window_min, confirm_window_min } = RULES.p2p
    // Offers matter only while none has been taken; later the list is empty.
    const offers = order.status === "created" ? offersOver(app, order.merchant_id!, order.amount_rub) : []
    return {
      order: payOrderFor(app, shop, order, isIn),
      operators: offers.map(({ user: { id, username, display_name }, online, ...offer }) => ({
        ...offer,
        user: { id, username, display_name },
      })),
      messages: isIn ? replyFor(shop, order).messages : [],
      rules: { pay_window_min, confirm_window_min },
      needs_code: !isIn || undefined,
    }
  })

  http.open.post(`${ORDER}/accept`, (call): PayReply => {
    const { shop, order, device } = open(call)
    if (order.status !== "created") throw new Failure(409, "Получатель уже выбран", "ORDER_CHANGED")
    if (blockedBuyers(app).get(call.ip)) throw forbidden("Модератор закрыл вам оплату переводом")
    takeSeller(app, order, readTerms(app, order.merchant_id!, order.amount_rub, call.body))
    // The padding keeps six digits: 42 becomes "000042". It has to stay a string, since claim
    // compares it with the text typed in.
    const code = String(randomInt(1_000_000)).padStart(6, "0")
    return { access_code: code, ...replyFor(letIn({ ...shop, code }, device, call.ip), order) }
  })

  http.open.post(`${ORDER}/claim`, (call): PayReply => {
    const { shop, order, device, isIn } = open(call)
    // A device that is in needs no code, even while claiming is closed.
    if (isIn) return replyFor(shop, order)
    // Counted for the order: whoever guesses can take a new device token for each try.
    if (shop.closed_until > clock.now()) {
      // Rounded up, so 61 seconds left read as 2 minutes and the wait is never given as 0.
      const minutes = Math.ceil((shop.closed_until - clock.now()) / 60_000)
      throw new Failure(429, `Слишком много неверных кодов. Попробуйте через ${minutes} мин`, "TOO_MANY")
    }
    if (textOf(call.body.code, "код", 20) !== shop.code) {
      // Runs 1, 2, 3, 4 and then back to 0, which marks the fifth wrong code and closes claiming
      // for CLOSED_MS. The count thus starts afresh when the time is up.
      const wrong_codes = (shop.wrong_codes + 1) % MAX_WRONG
      table.put({ ...shop, wrong_codes, closed_until: wrong_codes === 0 ? clock.now() + CLOSED_MS : 0 })
      throw forbidden("Неверный код")
    }
    return replyFor(letIn({ ...shop, wrong_codes: 0 }, device, call.ip), order)
  })

  for (const [path, action] of Object.entries(ACTIONS)) {
    http.open.post(`${ORDER}/${path}`, (call): PayReply => {
      const { shop, order } = enter(call)
      // The shop has a way of its own to open the dispute, which calls act directly and doesn't
      // pass this check.
      if (action === "dispute" && shop.dispute_mode) throw forbidden("Проверку платежа открывает магазин")
      const isAppeal = action === "appeal"
      act(app, order, "customer", action, textOf(call.body.note, "пояснение", isAppeal ? 1000 : 2000, isAppeal))
      // act has changed this same order object, so the reply already shows the new state.
      return replyFor(shop, order)
    })
  }

  http.open.post(
    `${ORDER}/messages`,
    async (call): Promise<OrderMessageReply> => {
      const { order } = enter(call)
      // Before a seller is chosen enter lets every device pass, so the status has to be checked
      // here as well.
      if (!call.form || order.status === "created") throw badInput("Сначала выберите получателя")
      return { message: await sendMessage(app, order, "customer", call.form) }
    },
    { limit: LARGEST_FORM },
  )
  // Only digits match as a message id, and enter refuses a foreign device before the file is
  // looked up.
  http.open.get(`${ORDER}/files/:message{[0-9]+}`, (call) => messageFile(app, enter(call).order, call.params.message))
}
