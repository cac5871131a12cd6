import { badInput, Failure } from "../base/failure.ts"
import { fileResponse } from "../base/files.ts"
import type { Service } from "../base/service.ts"
import { announce, openMessage, releaseFile } from "./chat-ops.ts"
import { chatStore } from "./chat-store.ts"

/** How long a device that has the whole file may ask for it again: its bytes can be lost on their way. */
const VIEW_MS = 60_000

/** Photos and videos for one view: each recipient gets the file once. */
export function once(app: Service) {
  const { http, clock, state } = app
  const store = chatStore(app)
  /** Views that don't count yet, by message and user. */
  const views = new Map<string, { sessionId: string; stop: () => void }>()

  const openOnce = (userId: number, messageId: unknown) => {
    const entry = openMessage(app, userId, messageId)
    if (!entry.message.meta.once) throw badInput("Это обычное сообщение")
    return { ...entry, key: `${entry.message.id}:${userId}` }
  }

  const endView = (userId: number, messageId: unknown) => {
    const { chat, message, key } = openOnce(userId, messageId)
    views.get(key)?.stop()
    views.delete(key)
    if (!message.awaiting?.includes(userId)) return
    message.once_opened = [...(message.once_opened ?? []), userId]
    store.saveMessage(message)
    announce(app, chat, "message:once", () => ({ chat_id: chat.id, message_id: message.id, user_id: userId }))
    releaseFile(app, message, userId)
  }

  http.get("/api/once/:id{[0-9]+}", ({ user, session, params }) => {
    const { message, key } = openOnce(user.id, params.id)
    const view = views.get(key)
    if (message.once_opened?.includes(user.id) || (view && view.sessionId !== session.id)) {
      throw new Failure(410, "Вы уже открывали это сообщение", "ONCE_OPENED")
    }
    if (!message.file || !message.awaiting?.includes(user.id)) {
      throw new Failure(410, "Файл больше недоступен", "ONCE_GONE")
    }
    const file = fileResponse(state, message.file)
    // What breaks off on its way is no view.
    const toTheEnd = new TransformStream({
      flush() {
        // The minute is that of the first one: asked for again and again, it would never end.
        if (views.has(key)) return
        const stop = clock.after(VIEW_MS, () => endView(user.id, message.id))
        views.set(key, { sessionId: session.id, stop })
      },
    })
    return new Response(file.body?.pipeThrough(toTheEnd), file)
  })

  http.post("/api/once/:id{[0-9]+}/done", ({ user, params }) => endView(user.id, params.id))
}
