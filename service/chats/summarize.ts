import type { SummarizeReply } from "../../contract/message.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { openChat } from "./chat-ops.ts"

/** Nobody reads: every summary says the same, but for the number of messages. */
export function summarize(app: Service) {
  app.http.post("/api/summarize", ({ user, body }): SummarizeReply => {
    openChat(app, user.id, body.chat_id)
    const count = Array.isArray(body.messages) ? body.messages.length : 0
    if (!count) throw badInput("Пересказывать нечего")
    return { summary: `Здесь стоял бы пересказ сообщений: ${count}.` }
  })
}
