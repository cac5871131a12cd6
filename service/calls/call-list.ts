import type { CallHistoryEntry, CallKind, CallRequest, CallRequestReply, CallsReply } from "../../contract/calls.ts"
import { badInput, forbidden, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { announce, postMessage } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { messageFor, personOf } from "../chats/chat-views.ts"
import { privacyOf, privacyTable } from "../people/person-records.ts"
import { callRequests, callStore, otherSide, refusalFor, requestView } from "./call-records.ts"

const MOST_CALLS = 100

/** The list of calls, and asking somebody to be allowed to call. */
export function callList(app: Service) {
  const { http, clock, state, accounts } = app
  const calls = callStore(app)
  const { table: requests, pending } = callRequests(app)

  http.get("/api/calls", ({ user }): CallsReply => {
    const mine = calls.table.filter((call) => call.caller_id === user.id || call.callee_id === user.id)
    const entries = mine.reverse().flatMap((call): CallHistoryEntry[] => {
      if (call.status === "active" || call.status === "ringing" || call.status === "moved") return []
      const { id, status, duration, call_type, at, chat_id } = call
      const peer = personOf(app, user.id, otherSide(call, user.id))
      return [{ id, peer, outgoing: call.caller_id === user.id, status, duration, call_type, at, chat_id }]
    })
    return { calls: entries.slice(0, MOST_CALLS) }
  })

  // How calls went; there is nobody here to read it.
  http.post("/api/calls/diag", () => {})

  const kindOf = (value: unknown): CallKind => (value === "video" ? "video" : "audio")

  http.post("/api/calls/requests", ({ user, body }): CallRequestReply => {
    const toId = Number(body.user_id)
    const type = kindOf(body.call_type)
    const refusal = refusalFor(app, user.id, toId, type)
    if (!refusal) return { allowed: true }
    if (!refusal.can_request) throw forbidden(refusal.reason)
    const known = pending(user.id, toId, type)
    if (known) return { already: true, request: requestView(known) }

    const store = chatStore(app)
    const chat = store
      .membershipsOf(user.id)
      .map(({ chat_id }) => store.chats.get(chat_id)!)
      .find((chat) => chat.type === "direct" && !chat.saved && store.member(chat.id, toId))
    if (!chat) throw badInput("Сначала напишите этому человеку")
    const request: CallRequest = { id: state.nextId("call_requests"), type, status: "pending", at: clock.stamp() }
    const message = postMessage(app, chat, user.id, {
      type: "system",
      content: type === "video" ? "Запрос на видеозвонок" : "Запрос на звонок",
      meta: { call_request: request },
    })
    requests.put({ ...request, from_id: user.id, to_id: toId, message_id: message.id, asked_at: clock.now() })
    return { request }
  })

  http.post("/api/calls/requests/:id{[0-9]+}/answer", ({ user, params, body }) => {
    const request = requests.get(Number(params.id))
    if (request?.to_id !== user.id) throw notFound("Запрос не найден")
    // The first answer counts.
    if (request.status !== "pending") return { request: requestView(request) }
    request.status = body.allow === true ? "allowed" : "declined"
    requests.put(request)
    if (request.status === "allowed") {
      const privacy = privacyOf(app, user.id)
      const others = (ids: number[]) => ids.filter((id) => id !== request.from_id)
      const always = [request.from_id, ...others(privacy.always)]
      privacyTable(app).put({ ...privacy, always, never: others(privacy.never) })
    }
    const store = chatStore(app)
    const message = store.message(request.message_id)
    const chat = message && store.chats.get(message.chat_id)
    if (message && chat) {
      message.meta = { ...message.meta, call_request: requestView(request) }
      store.saveMessage(message)
      announce(app, chat, "message:edited", (viewer) => messageFor(app, viewer, message))
    }
    if (accounts.users.get(request.from_id)) {
      const from_user = personOf(app, request.from_id, user.id)
      app.sockets.sendTo(request.from_id, "call:request-answered", () => ({ request: requestView(request), from_user }))
    }
    return { request: requestView(request) }
  })
}
