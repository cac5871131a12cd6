/*
 * Runs a group's invite link and the requests that come through it. Somebody with the link posts
 * to join, which puts them on the chat's waiting list; a member with the "invite" right reads that
 * list and approves or declines. Approval goes through admit, because a newcomer needs the group's
 * keys sealed for them by somebody who has them.
 */
import { randomBytes } from "node:crypto"
import type { JoinRequestsReply } from "../../contract/chat.ts"
import { badInput, forbidden, notFound } from "../base/failure.ts"
import { keysOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { announceChat, keepChat } from "./chat-ops.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor, personOf } from "./chat-views.ts"
import { admit, enterGroup, needRight, noteDone } from "./group-access.ts"

/** Coming into a group by its link: somebody asks, and a member lets them in. */
export function groupRequests(app: Service) {
  const { http } = app
  const store = chatStore(app)

  http.post("/api/groups/:id{[0-9]+}/join", ({ user, params, body }) => {
    const chat = store.chats.get(Number(params.id))
    const member = store.member(Number(params.id), user.id)
    // A member gets the chat back whatever the link says, so an outdated link still opens a group
    // they are in.
    if (member) return { member: true, chat: chatFor(app, member) }
    // The test for an empty code matters: with the link off it is null, and an `invite` of null
    // would otherwise match it.
    if (chat?.type !== "group" || chat.banned || !chat.invite_code || body.invite !== chat.invite_code) {
      throw notFound("Ссылка больше не работает")
    }
    if (chat.expelled?.includes(user.id))
      throw forbidden("Вас удалили из этой группы. Вернуть может только её участник")
    if (!user.identity_pub) throw badInput("Сначала войдите на устройстве, где есть ключи шифрования")
    const waiting = chat.requests ?? []
    // Asking again keeps the first request with its time and doesn't announce it twice.
    if (!waiting.some((request) => request.user_id === user.id)) {
      chat.requests = [...waiting, { user_id: user.id, at: app.clock.stamp() }]
      store.chats.put(chat)
      announceChat(app, chat)
    }
    // Nobody is admitted here, even with auto_join on: the flag is only reported, and the request
    // still has to be approved with keys.
    return { auto: chat.auto_join ?? false }
  })

  http.get("/api/groups/:id{[0-9]+}/requests", (call): JoinRequestsReply => {
    const entry = enterGroup(app, call)
    needRight(entry, "invite")
    return {
      requests: (entry.chat.requests ?? []).map(({ user_id, at }) => ({
        user: personOf(app, call.user.id, user_id),
        at,
      })),
      key_versions: store.keysOf(entry.chat.id).map((key) => key.version),
    }
  })

  http.post("/api/groups/:id{[0-9]+}/requests/:user{[0-9]+}", (call) => {
    const entry = enterGroup(app, call)
    needRight(entry, "invite")
    const userId = Number(call.params.user)
    const { chat } = entry
    if (!chat.requests?.some((request) => request.user_id === userId)) throw notFound("Заявка уже рассмотрена")
    if (call.body.approve === true) {
      const keys = Array.isArray(call.body.keys) ? call.body.keys : []
      // The applicant's id overwrites whatever the entries carry, so the keys can only be meant
      // for them. admit also takes the request off the list.
      admit(app, chat, call.user.id, [userId], keysOf(keys.map((key) => ({ ...key, user_id: userId }))))
    } else chat.requests = chat.requests.filter((request) => request.user_id !== userId)
    noteDone(app, entry, call.body.approve === true ? "принял(а) заявку" : "отклонил(а) заявку", userId)
    return keepChat(app, entry)
  })

  http.post("/api/groups/:id{[0-9]+}/invite", (call) => {
    const entry = enterGroup(app, call)
    needRight(entry, "invite")
    const { chat } = entry
    const { action } = call.body
    if (action !== "create" && action !== "reset" && action !== "off") throw badInput("Неизвестное действие")
    // Already as it is wanted.
    if (action !== "reset" && Boolean(chat.invite_code) === (action === "create")) return keepChat(app, entry)
    // Turning the link off drops those who wait, while a reset keeps them and only makes the old
    // code useless. Twelve random bytes give 16 characters.
    if (action === "off") Object.assign(chat, { invite_code: null, requests: [] })
    else chat.invite_code = randomBytes(12).toString("base64url")
    const done = { create: "создал(а)", reset: "сбросил(а)", off: "выключил(а)" }[action]
    noteDone(app, entry, `${done} ссылку-приглашение`)
    return keepChat(app, entry)
  })
}
