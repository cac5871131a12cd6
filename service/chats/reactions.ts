import type { Reaction, ReactorsReply } from "../../contract/message.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { announce, checkBlocks, openMessage } from "./chat-ops.ts"
import { chatStore } from "./chat-store.ts"
import { personOf, reactionsFor } from "./chat-views.ts"

const isEmoji = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 16 && /^[^\p{L}\s]*\p{Extended_Pictographic}/u.test(value)

export function reactions(app: Service) {
  const { http } = app

  http.post("/api/messages/:id{[0-9]+}/react", ({ user, params, body }): { reactions: Reaction[] } => {
    const entry = openMessage(app, user.id, params.id)
    const { chat, message } = entry
    const { emoji } = body
    if (chat.type === "bot" || message.type === "system") throw badInput("Здесь реакций нет")
    if (emoji !== null && !isEmoji(emoji)) throw badInput("Это не эмодзи")
    // Where only administrators write, everybody else may still react.
    if (emoji) checkBlocks(app, entry)
    const others = message.reactions.filter((reaction) => reaction.user_id !== user.id)
    message.reactions = emoji ? [...others, { user_id: user.id, emoji }] : others
    chatStore(app).saveMessage(message)
    announce(app, chat, "message:reactions", (viewer) => ({
      chat_id: chat.id,
      message_id: message.id,
      reactions: reactionsFor(viewer.user_id, message),
    }))
    return { reactions: reactionsFor(user.id, message) }
  })

  http.get("/api/messages/:id{[0-9]+}/reactions", ({ user, params }): ReactorsReply => {
    const { message } = openMessage(app, user.id, params.id)
    return {
      users: message.reactions.map(({ user_id, emoji }) => {
        const { id, display_name, username, avatar } = personOf(app, user.id, user_id)
        return { id, display_name, username, avatar, emoji }
      }),
    }
  })
}
