/*
 * Serves two kinds of pin through one route. A request with a message id pins that message for the
 * whole chat, and one without it pins or unpins the chat in the caller's own list. Changes to the
 * shared list, removals included, pass through keepPinned, which checks the rights before storing
 * it.
 */
import type { ChatReply } from "../../contract/chat.ts"
import { badInput, forbidden } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { checkBlocks, type Entry, enterChat, keepChat, keepOwn, openChat, openMessage } from "./chat-ops.ts"
import { isAdmin, may } from "./chat-rights.ts"

const MOST_PINS = 100

/** A chat pinned in one's own list, and messages pinned for everybody in a chat. */
export function pins(app: Service) {
  const { http, clock } = app

  const keepPinned = (entry: Entry, pinned: number[]): ChatReply => {
    const { chat, me } = entry
    // In a channel the "pin" right isn't enough, one must also be an admin.
    if (!may(chat, me, "pin") || (chat.type === "channel" && !isAdmin(me))) {
      throw forbidden("Закреплять сообщения здесь могут только администраторы")
    }
    checkBlocks(app, entry)
    chat.pinned = pinned
    return keepChat(app, entry)
  }

  http.post("/api/chats/:id{[0-9]+}/pin", ({ user, params, body }): ChatReply => {
    if (body.message_id !== undefined) {
      const entry = openMessage(app, user.id, body.message_id)
      const { chat, message } = entry
      // The message was opened by its own id, so it may belong to another chat than the one in the
      // path.
      if (chat.id !== Number(params.id) || message.type === "system") throw badInput("Это сообщение не закрепить")
      // The newest pin goes first and an old one moves up instead of appearing twice: with [7, 5,
      // 3], pinning 5 gives [5, 7, 3]. Beyond the limit the last one falls off.
      return keepPinned(entry, [message.id, ...chat.pinned.filter((id) => id !== message.id)].slice(0, MOST_PINS))
    }
    const { chat, me } = enterChat(app, user.id, params.id)
    if (chat.service || me.archived) throw badInput("Этот чат нельзя закрепить")
    me.pinned_at = body.on === true ? clock.stamp() : null
    return keepOwn(app, me)
  })

  http.delete("/api/chats/:id{[0-9]+}/pin/:message{[0-9]+}", ({ user, params }): ChatReply => {
    const entry = openChat(app, user.id, params.id)
    return keepPinned(
      entry,
      entry.chat.pinned.filter((id) => id !== Number(params.message)),
    )
  })
}
