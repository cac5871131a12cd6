import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { sendPush } from "../people/push.ts"
import { openMessage } from "./chat-ops.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor } from "./chat-views.ts"

interface ReminderRecord {
  id: number
  user_id: number
  message_id: number
  /** Milliseconds. */
  at: number
}

/** Rings at a time that the person chose, for a message that only they can read. */
export function reminders(app: Service) {
  const { http, sockets, clock, state } = app
  const rows = state.table<ReminderRecord>("reminders")

  http.post("/api/reminders", ({ user, body }) => {
    const { chat, message } = openMessage(app, user.id, body.message_id)
    const at = Date.parse(String(body.at))
    if (chat.id !== Number(body.chat_id) || !(at > clock.now())) throw badInput("Выберите время позже текущего")
    rows.put({ id: state.nextId("reminders"), user_id: user.id, message_id: message.id, at })
  })

  clock.everySecond(() => {
    for (const { id, user_id, message_id } of rows.filter((row) => row.at <= clock.now())) {
      const message = chatStore(app).message(message_id)
      const me = message && chatStore(app).member(message.chat_id, user_id)
      rows.remove(id)
      if (!me) continue
      const { id: chat_id, name: where } = chatFor(app, me)
      sockets.sendTo(user_id, "reminder", () => ({ chat_id, message_id, where }))
      sendPush(app, user_id, () => ({
        title: "⏰ Напоминание",
        body: "Вы просили напомнить о сообщении",
        data: { type: "reminder", chat_id, msg_id: message_id },
      }))
    }
  })
}
