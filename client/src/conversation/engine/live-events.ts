/*
 * Translates the socket's events about one open chat into changes of its message list. `on` lets
 * through only what carries the chat's id and collects the functions that unsubscribe; `change`
 * patches a single message through `changeMessage`, which leaves the list alone when that message
 * isn't loaded. The caller has to run the returned function when the chat closes, or the handlers
 * stay subscribed.
 */
import type { SocketEvents } from "@contract/events.ts"
import type { Message } from "@contract/message.ts"
import { mapMessage } from "../shared/decode.ts"
import type { ChatMessage, ServerChatMessage } from "../shared/message.ts"
import { changeMessage, replaceMessage } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"
import { showViews } from "./read-marks.ts"

/**
 * Gives back the same array when the user is in it already, so an event that comes twice adds
 * nobody twice.
 */
const withUser = (ids: number[] = [], userId: number) => (ids.includes(userId) ? ids : [...ids, userId])

/** Keeps the list in line with what happens while the chat is open. Returns the function that ends it. */
export function followEvents(chat: OpenChat, onNew: (row: Message, message: ChatMessage) => void): () => void {
  const stops: (() => void)[] = []
  const on = <K extends keyof SocketEvents>(event: K, handler: (payload: SocketEvents[K]) => void) => {
    const own = (payload: SocketEvents[K]) => {
      if ((payload as { chat_id?: number }).chat_id === chat.id) handler(payload)
    }
    stops.push(chat.app().on(event, own))
  }
  const change = (id: number, patch: (message: ChatMessage) => ChatMessage) =>
    chat.change((list) => changeMessage(list, id, patch))

  on("message:new", (row) => onNew(row, chat.add(row)))
  on("message:edited", (row) => {
    // The key is read at each event, so one that came after the chat was opened is used.
    const message = mapMessage(row, chat.store.getState().chatKey) as ServerChatMessage
    chat.change((list) => replaceMessage(list, message))
  })
  on("message:deleted", ({ message_id }) => chat.remove([message_id]))
  on("message:purged", ({ message_id }) =>
    change(message_id, (message) => ({ ...message, file_url: null, meta: { ...message.meta, purged: true } })),
  )
  on("message:reactions", ({ message_id, reactions = [] }) =>
    change(message_id, (message) => ({ ...message, reactions })),
  )
  on("message:read", ({ user_id, message_ids, read_at }) => {
    const mark = { user_id, read_at }
    const add = (message: ChatMessage) =>
      message.reads?.some((read) => read.user_id === user_id)
        ? message
        : { ...message, reads: [...(message.reads ?? []), mark] }
    // One change for the whole event: with ids 4 and 5 the list patched for 4 is handed on to the
    // patch for 5. A reader's first mark stays, so a repeated event doesn't move `read_at`.
    chat.change((list) => message_ids.reduce((result, id) => changeMessage(result, id, add), list))
  })
  on("message:played", ({ message_id, user_id }) =>
    change(message_id, (message) => ({ ...message, played_by: withUser(message.played_by, user_id) })),
  )
  on("message:once", ({ message_id, user_id }) =>
    change(message_id, (message) => ({ ...message, once_opened: withUser(message.once_opened, user_id) })),
  )
  on("message:poll", ({ message_id, poll }) => change(message_id, (message) => ({ ...message, poll })))
  on("message:views", ({ views }) => showViews(chat, views))
  on("live:loc", ({ message_id, data, at }) =>
    change(message_id, (message) => ({ ...message, live_last: { data, at } })),
  )
  on("live:stop", ({ message_id, until }) =>
    change(message_id, (message) => {
      const live = { ...message.meta.live, until, stopped: true }
      return { ...message, meta: { ...message.meta, live } }
    }),
  )
  // The event brings the total, not a difference, so one handler serves both, and a repeat does no
  // harm.
  const onComment = ({ post_id, count }: Pick<SocketEvents["comment:new"], "post_id" | "count">) =>
    change(post_id, (message) => ({ ...message, comments: count }))
  on("comment:new", onComment)
  on("comment:deleted", onComment)

  return () => {
    for (const stop of stops) stop()
  }
}
