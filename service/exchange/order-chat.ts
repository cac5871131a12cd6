import type { P2PMessage, P2PRole } from "../../contract/p2p.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { fileResponse, keepFile } from "../base/files.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { sendPush } from "../people/push.ts"
import { messagesOf, type OrderMessageRecord, type OrderRecord, orderMessages } from "./order-records.ts"

const MB = 1024 * 1024
const FILE_MB = 10
const MAX_TEXT = 2000
/** With what a form adds. */
export const LARGEST_MESSAGE = (FILE_MB + 1) * MB

/** The people with an account who trade in it. */
export const partiesOf = ({ seller_id, buyer_id }: OrderRecord) => [seller_id, buyer_id ?? 0].filter(Boolean)

export const messageFor = ({ order_id, user_id, stored, ...message }: OrderMessageRecord): P2PMessage => message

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

const KINDS: [mime: string, start: RegExp][] = [
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/png", /^\x89PNG/],
  ["image/gif", /^GIF8[79]a/],
  ["image/webp", /^RIFF....WEBP/s],
  ["application/pdf", /^%PDF-/],
]

/** By the bytes: a name can tell anything, and an SVG runs scripts. */
function kindOf(bytes: Uint8Array): string {
  const start = Buffer.from(bytes.subarray(0, 16)).toString("latin1")
  const kind = KINDS.find(([, begin]) => begin.test(start))
  if (!kind) throw badInput("Можно приложить фото, скриншот или PDF")
  return kind[0]
}

/** What a form says in an order's chat. `userId`: none of a shop's customer. */
export async function sendMessage(app: Service, order: OrderRecord, role: P2PRole, form: FormData, userId?: number) {
  const file = form.get("file")
  const text = textOf(form.get("text"), "сообщение", MAX_TEXT, !(file instanceof File))
  if (!(file instanceof File)) return addMessage(app, order, { sender: role, user_id: userId, text })
  if (file.size > FILE_MB * MB) throw new Failure(413, `Файл больше ${FILE_MB} МБ`, "FILE_TOO_BIG")
  const bytes = new Uint8Array(await file.arrayBuffer())
  const mime = kindOf(bytes)
  return addMessage(app, order, {
    ...{ sender: role, user_id: userId, text: text || undefined },
    file: { name: file.name.slice(-100), mime, size: file.size },
    kind:
      role === "operator" ? "statement" : role === "customer" && form.get("receipt") === "1" ? "receipt" : undefined,
    stored: keepFile(app.state, bytes),
  })
}

export function messageFile(app: Service, order: OrderRecord, id: unknown): Response {
  const message = messagesOf(app)(order.id).find((one) => one.id === Number(id))
  if (!message?.stored) throw notFound("Файл недоступен")
  return fileResponse(app.state, message.stored)
}

/** A toast, and a notification where nobody looks at the app. */
export function notify(app: Service, userId: number | null, order: OrderRecord, text: string) {
  if (!userId) return
  app.sockets.sendTo(userId, "p2p:notice", () => ({ text, order_id: order.id }))
  sendPush(app, userId, () => ({ title: "P2P", body: text, data: { order_id: order.id } }))
}
