import type { MessageReply } from "../../contract/message.ts"
import type { ScheduledListReply, ScheduledMessage, ScheduledReply } from "../../contract/scheduled.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import type { Service } from "../base/service.ts"
import { openChat, postMessage } from "./chat-ops.ts"
import type { Draft, MessageRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { messageFor } from "./chat-views.ts"
import { checkPace, checkRights, checkSealed, isPlain, readFields, readMeta } from "./message-fields.ts"
import { dropScheduled, type ScheduledRecord, scheduledStore } from "./scheduled-records.ts"
import { topicFor } from "./topics.ts"
import { checkSize, largestForm } from "./uploads.ts"

const FARTHEST = 366 * DAY
const KEEP_SENT = DAY

const alreadySent = () => new Failure(409, "Сообщение уже отправлено", "ALREADY_SENT")

/** Messages that go out at their time. */
export function scheduled(app: Service) {
  const { http, sockets, clock, state } = app
  const store = chatStore(app)
  const { rows, rowsIn } = scheduledStore(app)

  const viewOf = ({ id, chat_id, at, draft, failed }: ScheduledRecord): ScheduledMessage => ({
    id,
    chat_id,
    send_at: new Date(at).toISOString(),
    content: draft.content,
    key_version: draft.key_version,
    failed,
  })
  const tell = ({ chat_id, sender_id }: ScheduledRecord, more?: { failed: true; reason: string }) =>
    sockets.sendTo(sender_id, "scheduled:changed", () => ({ chat_id, ...more }))
  const own = (userId: number, id: unknown) => {
    const row = rows.get(Number(id))
    if (row?.sender_id !== userId) throw notFound("Отложенное сообщение не найдено")
    return row
  }

  /** Nothing waits between the check and the post: the timer and "send now" can't both send it. */
  const send = (row: ScheduledRecord): MessageRecord => {
    if (store.sentBy(row.sender_id, row.client_id)) throw alreadySent()
    const entry = openChat(app, row.sender_id, row.chat_id)
    checkRights(app, entry, Boolean(row.draft.file))
    checkPace(app, entry)
    const message = postMessage(app, entry.chat, row.sender_id, {
      ...row.draft,
      topic_id: topicFor(app, entry, row.draft.topic_id),
    })
    rows.put({ ...row, at: clock.now(), message_id: message.id, draft: { type: "e2e", content: "" } })
    tell(row)
    return message
  }

  async function schedule(call: Call): Promise<ScheduledReply> {
    const { user, params } = call
    const fields = readFields(call)
    const bytes = fields.file && new Uint8Array(await fields.file.arrayBuffer())
    const entry = openChat(app, user.id, params.id)
    const { chat, me } = entry
    const clientId = fields.id("client_id")
    const at = Date.parse(fields.text("send_at") ?? "")
    if (isPlain(chat)) throw badInput("Здесь нельзя отложить сообщение")
    if (!clientId || !(at < clock.now() + FARTHEST)) throw badInput("Неверное время отправки")
    const known = rowsIn(chat.id).find((row) => row.sender_id === user.id && row.client_id === clientId)
    // Taken for success, the same words meant for a second time would be lost.
    if (known?.message_id) throw alreadySent()
    // The answer was lost, and the person may have chosen another time since.
    if (known) return { scheduled: viewOf(rows.put({ ...known, at, failed: undefined })) }
    checkRights(app, entry, Boolean(bytes))
    if (bytes) checkSize(app, user, bytes.length)
    const key_version = fields.number("key_version") ?? 1
    const content = checkSealed(chat, fields.text("content"), key_version)
    const meta = readMeta(entry, fields, { clientId, author: user.display_name, now: clock.now() })
    const draft: Draft = { type: "e2e", content, key_version, meta, topic_id: fields.number("topic_id") || undefined }
    const replyTo = store.message(fields.number("reply_to_id") ?? 0)
    if (replyTo?.chat_id === chat.id && store.sees(me, replyTo)) draft.reply_to_id = replyTo.id
    if (bytes) draft.file = keepFile(state, bytes)
    const id = state.nextId("scheduled")
    const row = rows.put({ id, chat_id: chat.id, sender_id: user.id, client_id: clientId, at, draft })
    tell(row)
    return { scheduled: viewOf(row) }
  }
  http.post("/api/chats/:id{[0-9]+}/scheduled", schedule, { limit: largestForm(app) })

  http.get("/api/chats/:id{[0-9]+}/scheduled", ({ user, params }): ScheduledListReply => {
    const { chat } = openChat(app, user.id, params.id)
    const waiting = rowsIn(chat.id).filter((row) => row.sender_id === user.id && !row.message_id)
    return { scheduled: waiting.map(viewOf) }
  })

  http.delete("/api/scheduled/:id{[0-9]+}", ({ user, params }) => {
    const row = own(user.id, params.id)
    if (row.message_id) throw alreadySent()
    dropScheduled(app, row)
    tell(row)
  })

  http.post("/api/scheduled/:id{[0-9]+}/send", ({ user, params }): MessageReply => {
    const row = own(user.id, params.id)
    const message = row.message_id ? store.message(row.message_id) : send(row)
    const me = message && store.member(message.chat_id, user.id)
    if (!me) throw new Failure(410, "Сообщение уже удалено", "MESSAGE_GONE")
    return { message: messageFor(app, me, message) }
  })

  clock.everySecond(() => {
    const now = clock.now()
    for (const row of [...rows.values()].sort((a, b) => a.at - b.at)) {
      if (row.message_id && row.at < now - KEEP_SENT) rows.remove(row.id)
      if (row.message_id || row.failed || row.at > now) continue
      if (!store.member(row.chat_id, row.sender_id)) {
        dropScheduled(app, row)
        continue
      }
      try {
        send(row)
      } catch (error) {
        if (!(error instanceof Failure)) throw error
        // In slow mode its turn comes in a moment.
        if (error.code === "SLOW_MODE") continue
        rows.put({ ...row, failed: error.message })
        tell(row, { failed: true, reason: error.message })
      }
    }
  })
}
