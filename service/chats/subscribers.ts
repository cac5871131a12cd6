import type { SubscribersReply } from "../../contract/channels.ts"
import type { ChatReply } from "../../contract/chat.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { nameOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { type Channel, enterAsAdmin, enterAsOwner, enterChannel, isChannel, isPublic } from "./channel-access.ts"
import { type Entry, enterChat, keepChat, removeFromChat } from "./chat-ops.ts"
import type { MemberRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor, personOf } from "./chat-views.ts"
import { addMember } from "./new-chats.ts"

/** Who is in a channel: those who come and go, and what its owner does with them. */
export function subscribers(app: Service) {
  const { http, accounts } = app
  const store = chatStore(app)

  const checkAge = ({ channel }: Channel, user: UserRecord) => {
    if (!channel.adult) return
    if (channel.adult_status !== "approved") throw new Failure(403, "Канал ещё на проверке", "ADULT_PENDING")
    if (!user.adult) throw new Failure(403, "Подтвердите, что вам есть 18 лет", "ADULT_CONFIRM")
  }

  http.post("/api/profile/adult-confirm", ({ user }) => void accounts.users.put(Object.assign(user, { adult: true })))

  http.post("/api/channels/:id{[0-9]+}/join", ({ user, params, body }): ChatReply => {
    const chat = store.chats.get(Number(params.id))
    const known = store.member(Number(params.id), user.id)
    if (known) return { chat: chatFor(app, Object.assign(known, { hidden: false })) }
    if (!isChannel(chat) || chat.banned || !(isPublic(chat) || body.invite === chat.invite_code)) {
      throw notFound("Такого канала нет")
    }
    checkAge(chat, user)
    const me = addMember(app, chat, user.id)
    // What was said before is what a reader comes for.
    const read_to = store.lineOf(chat.id).at(-1)?.id ?? 0
    store.members.put(Object.assign(me, { read_to, sub_until: chat.left_subs?.[user.id] }))
    return keepChat(app, { chat, me })
  })

  http.post("/api/channels/:id{[0-9]+}/leave", (call) => {
    // `enterChat` lets people into a banned channel as well: they may leave it.
    const { chat, me } = enterChannel(app, call, enterChat)
    if (me.role === "owner") throw badInput("Владелец может только удалить канал")
    removeFromChat(app, chat, me)
  })

  http.get("/api/channels/:id{[0-9]+}/subscribers", (call): SubscribersReply => {
    const { chat } = enterAsAdmin(app, call)
    const text = nameOf(call.query.q)
    const subscribers = store
      .membersOf(chat.id)
      .map(({ user_id, role }) => ({ ...personOf(app, call.user.id, user_id), role }))
      .filter(({ username, display_name }) => `${username}\n${display_name}`.toLowerCase().includes(text))
    return { subscribers: subscribers.slice(0, 200) }
  })

  const other = ({ chat, me }: Entry, userId: unknown): MemberRecord => {
    const member = store.member(chat.id, Number(userId))
    if (!member || member === me) throw notFound("Подписчик не найден")
    return member
  }
  http.post("/api/channels/:id{[0-9]+}/admins", (call): ChatReply => {
    const entry = enterAsOwner(app, call)
    const { role } = call.body
    if (role !== "admin" && role !== "member") throw badInput("Неизвестная роль")
    store.members.put(Object.assign(other(entry, call.body.user_id), { role }))
    return keepChat(app, entry)
  })
  http.delete("/api/channels/:id{[0-9]+}/subscribers/:user{[0-9]+}", (call) => {
    const entry = enterAsOwner(app, call)
    removeFromChat(app, entry.chat, other(entry, call.params.user))
  })
  http.post("/api/channels/:id{[0-9]+}/owner", (call): ChatReply => {
    const entry = enterAsOwner(app, call)
    const next = other(entry, call.body.user_id)
    if (next.role !== "admin" || entry.chat.channel.adult) throw badInput("Передать можно только администратору")
    store.members.put(Object.assign(next, { role: "owner" as const }))
    store.members.put(Object.assign(entry.me, { role: "admin" as const }))
    return keepChat(app, entry)
  })
}
