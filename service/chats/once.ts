import { badInput, Failure } from "../base/failure.ts"
import { fileResponse } from "../base/files.ts"
import type { Service } from "../base/service.ts"
import { announce, openMessage, releaseFile } from "./chat-ops.ts"
import type { MessageRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"

// The bytes can be lost on their way: the same device may ask again, until it says that the view is over.
const RETRY = 60_000

/** Photos and videos for one view: each recipient gets the file once. */
export function once(app: Service) {
  const { http, clock, state } = app
  const store = chatStore(app)

  const handed = new Map<string, { messageId: number; userId: number; at: number }>()
  const finish = (key: string) => {
    const view = handed.get(key)
    handed.delete(key)
    const message = view && store.message(view.messageId)
    if (message) releaseFile(app, message, view.userId)
  }

  // Views that were open when the service ended.
  for (const message of state.table<MessageRecord>("messages").values()) {
    if (message.meta.once && message.once_opened) releaseFile(app, message, ...message.once_opened)
  }

  const openOnce = (userId: number, messageId: unknown) => {
    const entry = openMessage(app, userId, messageId)
    if (!entry.message.meta.once) throw badInput("Это обычное сообщение")
    return entry
  }

  http.get("/api/once/:id{[0-9]+}", ({ user, session, params }) => {
    const { chat, message } = openOnce(user.id, params.id)
    const key = `${message.id}:${session.id}`
    const again = handed.has(key)
    if (message.once_opened?.includes(user.id) && !again) {
      throw new Failure(410, "Вы уже открывали это сообщение", "ONCE_OPENED")
    }
    if (!message.file || !message.awaiting?.includes(user.id)) {
      throw new Failure(410, "Файл больше недоступен", "ONCE_GONE")
    }
    if (!again) {
      message.once_opened = [...(message.once_opened ?? []), user.id]
      handed.set(key, { messageId: message.id, userId: user.id, at: clock.now() })
      store.saveMessage(message)
      announce(app, chat, "message:once", () => ({ chat_id: chat.id, message_id: message.id, user_id: user.id }))
    }
    return fileResponse(state, message.file)
  })

  http.post("/api/once/:id{[0-9]+}/done", ({ user, session, params }) => {
    finish(`${openOnce(user.id, params.id).message.id}:${session.id}`)
  })
  clock.everySecond(() => {
    for (const [key, { at }] of handed) if (clock.now() - at > RETRY) finish(key)
  })
}
