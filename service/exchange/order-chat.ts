import type { P2PMessage, P2PRole } from "../../contract/p2p.ts"
import type { UserRecord } from "../base/accounts.ts"
import { keepAttachment } from "../base/attachments.ts"
import { forbidden, notFound } from "../base/failure.ts"
import { dropFile, fileResponse } from "../base/files.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { sendPush } from "../people/push.ts"
import { messagesOf, type OrderMessageRecord, type OrderRecord, orderMessages } from "./order-records.ts"
import { canDo } from "./order-rules.ts"

const MAX_TEXT = 2000

/** The people with an account who trade in it. */
export const partiesOf = ({ seller_id, buyer_id }: OrderRecord) => [seller_id, buyer_id ?? 0].filter(Boolean)

export const messageFor = ({ order_id, user_id, stored, hash, ...message }: OrderMessageRecord): P2PMessage => message

export function addMessage(
  app: Service,
  order: OrderRecord,
  message: Omit<OrderMessageRecord, "id" | "order_id" | "created_at">,
): P2PMessage {
  const id = app.state.nextId("p2p_messages")
  const record = orderMessages(app).put({ ...message, id, order_id: order.id, created_at: app.clock.stamp() })
  app.sockets.sendTo(partiesOf(order), "p2p:message", () => ({ order_id: order.id, message: messageFor(record) }))
  return messageFor(record)
}

/** What a form says in an order's chat. `userId`: none of a shop's customer. */
export async function sendMessage(app: Service, order: OrderRecord, role: P2PRole, form: FormData, userId?: number) {
  const file = form.get("file")
  const text = textOf(form.get("text"), "сообщение", MAX_TEXT, !(file instanceof File))
  const kept = file instanceof File ? await keepAttachment(app.state, file) : undefined
  // It may have been closed while the file came.
  if (role !== "moderator" && !canDo(order, role, app.clock.stamp()).chat) {
    dropFile(app.state, kept?.stored)
    throw forbidden("Сделка закрыта")
  }
  const isReceipt = role === "customer" && form.get("receipt") === "1"
  const kind = kept && (role === "operator" ? "statement" : isReceipt ? "receipt" : undefined)
  for (const party of partiesOf(order)) {
    if (party === userId) continue
    const data = { order_id: order.id }
    sendPush(app, party, () => ({ title: `Сделка #${order.id}`, body: "Новое сообщение в переписке", data }))
  }
  return addMessage(app, order, { ...kept, sender: role, user_id: userId, text: text || undefined, kind })
}

export function messageFile(app: Service, order: OrderRecord, id: unknown): Response {
  const message = messagesOf(app)(order.id).find((written) => written.id === Number(id))
  if (!message?.stored) throw notFound("Файл недоступен")
  return fileResponse(app.state, message.stored)
}

/** A toast, and a notification where nobody looks at the app. `isCase`: leads to the moderator's screen. */
export function notify(app: Service, userId: number | null, order: OrderRecord, text: string, isCase = false) {
  if (!userId) return
  const about = { order_id: order.id, ...(isCase && { case: true }) }
  app.sockets.sendTo(userId, "p2p:notice", () => ({ text, ...about }))
  const data = { order_id: order.id, ...(isCase && { p2p_case: true }) }
  sendPush(app, userId, () => ({ title: "P2P", body: text, data }))
}

/** Nobody decides about their own deals. */
export const isModerator = (user: UserRecord, order: OrderRecord) =>
  user.staff === true && !partiesOf(order).includes(user.id)

export function callModerators(app: Service, order: OrderRecord, text: string) {
  for (const user of app.accounts.users.filter((account) => isModerator(account, order)))
    notify(app, user.id, order, text, true)
}
