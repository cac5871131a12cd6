/*
 * Moves each member's delivered and read marks forward, records plays and channel views on the
 * messages, and passes typing on. HTTP calls and socket events first resolve the chat or message
 * for the caller, then change the stored records, and only then announce. Reading includes
 * delivery, so `read` ends up in `deliver` too. Channels are kept quieter: their readers' marks
 * are stored, but the other members hear nothing of them. Who is typing lives only in memory.
 */
import type { ChatReply } from "../../contract/chat.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { isBlockedBetween } from "../people/blocks.ts"
import { announce, type Entry, enterChat, keepOwn, openChat, openMessage } from "./chat-ops.ts"
import { may } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { deliveredFor, viewsOf } from "./chat-views.ts"

const MOST_VIEWS = 100

/** What has become of a message at its readers: delivered, read, played, viewed; and who is typing. */
export function marks(app: Service) {
  const { http, sockets, clock } = app
  const store = chatStore(app)

  const deliver = ({ chat, me }: Entry, id: number) => {
    // Cut to the last message of the chat: with 40 as the last id, a request for 1000 marks 40. An
    // empty chat gives 0, which moves no mark.
    const upTo = Math.min(id, store.lineOf(chat.id).at(-1)?.id ?? 0)
    // Written as a negation so that NaN stops here too: `Number(data.id)` of a bad id gives NaN,
    // and every comparison with it is false.
    if (!(upTo > me.delivered_to)) return
    const members = store.membersOf(chat.id)
    // Has to be worked out before `me.delivered_to` moves. It keeps those for whom the chat was
    // not yet delivered this far, so that the others get no event.
    const news = members.filter((member) => member !== me && deliveredFor(members, member.user_id) < upTo)
    me.delivered_to = upTo
    store.members.put(me)
    if (chat.type === "channel") return
    const event = { chat_id: chat.id, up_to: upTo }
    announce(app, news, "message:delivered", () => event)
  }

  /** `topicId`: only what was said in it. */
  const read = (entry: Entry, id: number, topicId?: number) => {
    const { chat, me } = entry
    const upTo = Math.min(id, store.lineOf(chat.id).at(-1)?.id ?? 0)
    if (!(upTo > me.read_to)) return
    const inTopic = ({ topic_id = 0 }: { topic_id?: number }) => topicId === undefined || topic_id === topicId
    // Collected before the mark moves, while these messages still count as unread.
    const unread = store.unreadOf(me, upTo).filter(inTopic)
    const mark = { user_id: me.user_id, read_at: clock.stamp() }
    // Only a read of the whole chat moves `read_to`. A topic is marked apart, as older messages in
    // other topics may still be unread.
    if (topicId === undefined) store.members.put(Object.assign(me, { read_to: upTo }))
    else store.readTopic(me, topicId, upTo)
    // Comes before the read event, so the senders hear "delivered" first.
    deliver(entry, upTo)
    const event = { chat_id: chat.id, ...mark, message_ids: unread.map((message) => message.id), topic_id: topicId }
    // A channel tells only the reader's own sessions, and no reader is written into its posts.
    if (chat.type === "channel") return sockets.sendTo(me.user_id, "message:read", () => event)
    for (const message of unread) {
      message.reads.push(mark)
      store.saveMessage(message)
    }
    if (unread.length) announce(app, chat, "message:read", () => event)
  }

  http.post("/api/chats/:id{[0-9]+}/read", ({ user, params, body }) => {
    const entry = enterChat(app, user.id, params.id)
    const upTo = Number(body.up_to_message_id)
    if (!Number.isSafeInteger(upTo) || upTo < 1) throw badInput("Не указано сообщение")
    // Kept because `read` changes `entry.me` in place; the comparison below then shows whether
    // anything moved.
    const before = entry.me.read_to
    if (body.topic_id !== undefined) {
      read(entry, upTo, Number(body.topic_id))
      // How much is left, only the service knows.
      return void keepOwn(app, entry.me)
    }
    read(entry, upTo)
    if (entry.me.read_to > before) keepOwn(app, entry.me)
  })

  http.post("/api/chats/:id{[0-9]+}/read-all", ({ user, params }): ChatReply => {
    const entry = enterChat(app, user.id, params.id)
    // Stands for "up to the end": `read` cuts it to the id of the last message.
    read(entry, Number.MAX_SAFE_INTEGER)
    return keepOwn(app, entry.me)
  })

  sockets.on("delivered", ({ user, data }) => deliver(enterChat(app, user.id, data.chat_id), Number(data.id)))

  http.post("/api/messages/:id{[0-9]+}/played", ({ user, params }) => {
    const { chat, message } = openMessage(app, user.id, params.id)
    // The sender's own playing and a repeated report change nothing, so each listener is stored
    // and announced once.
    if (message.sender_id === user.id || message.played_by?.includes(user.id)) return
    message.played_by = [...(message.played_by ?? []), user.id]
    store.saveMessage(message)
    announce(app, chat, "message:played", () => ({ chat_id: chat.id, message_id: message.id, user_id: user.id }))
  })

  http.post("/api/chats/:id{[0-9]+}/views", ({ user, params, body }) => {
    const { chat, me } = openChat(app, user.id, params.id)
    if (chat.type !== "channel" || !Array.isArray(body.message_ids)) throw badInput("Просмотры считаются в каналах")
    const views: Record<string, number> = {}
    let changed = false
    // Ids past the first hundred are left out without an error.
    for (const id of body.message_ids.slice(0, MOST_VIEWS)) {
      const message = store.message(Number(id))
      // An unknown id gives undefined here and is skipped like a message of another chat or one
      // that this member doesn't see.
      if (message?.chat_id !== chat.id || !store.sees(me, message)) continue
      // Only the first view is stamped. A later one still gets the count back below, but causes no
      // save and no event.
      if (!message.seen_at?.[user.id]) {
        message.seen_at = { ...message.seen_at, [user.id]: clock.stamp() }
        store.saveMessage(message)
        changed = true
      }
      views[message.id] = viewsOf(message)
    }
    if (changed) announce(app, chat, "message:views", () => ({ chat_id: chat.id, views }))
    return { views }
  })

  // Keyed by user and chat, so repeated starts in one chat stay a single entry.
  const typingIn = new Map<string, { userId: number; chatId: number }>()
  const type = ({ user, data }: Pick<SocketCall, "user" | "data">, on: boolean) => {
    const { chat, me } = (on ? openChat : enterChat)(app, user.id, data.chat_id)
    // The right to send is asked only at the start: whoever loses it while typing must still be
    // able to end it.
    if (chat.type === "bot" || chat.type === "channel" || (on && !may(chat, me, "send"))) return
    const others = store.membersOf(chat.id).filter((member) => member !== me)
    if (chat.type === "direct" && others.some(({ user_id }) => isBlockedBetween(app, user.id, user_id))) return
    if (on) typingIn.set(`${user.id}:${chat.id}`, { userId: user.id, chatId: chat.id })
    else typingIn.delete(`${user.id}:${chat.id}`)
    const event = { chat_id: chat.id, user_id: user.id, display_name: user.display_name, typing: on }
    announce(app, others, "typing", () => event)
  }
  sockets.on("typing:start", (call) => type(call, true))
  sockets.on("typing:stop", (call) => type(call, false))
  // The end of typing is lost with the connection: the others would see it for ever.
  sockets.onDisconnect(({ user }) => {
    // Another connection of the same user may still be typing.
    if (sockets.isOnline(user.id)) return
    // `type` deletes the entry being visited, which a Map allows during iteration.
    for (const { userId, chatId } of typingIn.values()) {
      if (userId === user.id && store.member(chatId, userId)) type({ user, data: { chat_id: chatId } }, false)
    }
  })
}
