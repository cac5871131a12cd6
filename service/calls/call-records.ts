import type { CallKind, CallRefusal, CallRequest, Candidate, Description } from "../../contract/calls.ts"
import { DAY } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"
import { postMessage } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { personOf } from "../chats/chat-views.ts"
import { isBlocked } from "../people/blocks.ts"
import { contactsOf, privacyOf } from "../people/person-records.ts"
import { sendPush } from "../people/push.ts"

/** A call between two people, kept for the list of calls too. */
export interface CallRecord {
  id: number
  chat_id: number
  caller_id: number
  callee_id: number
  call_type: CallKind
  /** "moved": it goes on as a call of several people. */
  status: "ringing" | "active" | "moved" | "ended" | "missed" | "declined"
  offer: Description
  /** The caller's candidates. */
  ice: Candidate[]
  /** By user: the tab in which each of them talks, and its session. */
  tabs: Record<number, { tab: string; session: string }>
  at: string
  /** Milliseconds. */
  rang_at: number
  answered_at?: number
  /** Whole seconds of talk. */
  duration: number
  /** The call of several people that it became. */
  moved_to?: number
}

const isBetween = ({ caller_id, callee_id }: CallRecord, person: number, other: number) =>
  (caller_id === person && callee_id === other) || (caller_id === other && callee_id === person)

export const callStore = shared(({ state }) => {
  const table = state.table<CallRecord>("calls")
  const byLife = table.index(({ status }) => status === "ringing" || status === "active")
  return {
    table,
    /** Ringing or running, the oldest first. */
    live: () => byLife(true),
    /** Where this person calls or talks. */
    placesOf: (userId: number) => byLife(true).flatMap(({ tabs }) => tabs[userId] ?? []),
    /** What their last call has become. */
    movedBetween: (person: number, other: number) =>
      table.filter((call) => isBetween(call, person, other)).at(-1)?.moved_to,
    liveBetween: (person: number, other: number) => byLife(true).find((call) => isBetween(call, person, other)),
  }
})

export const otherSide = ({ caller_id, callee_id }: CallRecord, userId: number) =>
  caller_id === userId ? callee_id : caller_id

// Addresses and offer are deleted with the call's end: nobody needs them, and they tell where both were.
const noOffer = (): Pick<CallRecord, "ice" | "offer"> => ({ ice: [], offer: { type: "offer" } })

/** Ends a call for good, with its line in the chat. */
export function finishCall(app: Service, call: CallRecord, status: "ended" | "missed" | "declined") {
  call.status = status
  if (call.answered_at) call.duration = Math.round((app.clock.now() - call.answered_at) / 1000)
  callStore(app).table.put(Object.assign(call, noOffer()))
  const chat = chatStore(app).chats.get(call.chat_id)
  if (!chat) return
  const { call_type: type, duration } = call
  const content = type === "video" ? "Видеозвонок" : "Звонок"
  postMessage(app, chat, call.caller_id, { type: "system", content, meta: { call: { type, status, duration } } })
}

/** The two talk on in a call of several people: their own is over when one of them leaves that. */
export function moveCall(app: Service, call: CallRecord, moved_to: number) {
  callStore(app).table.put(Object.assign(call, noOffer(), { status: "moved", moved_to }))
}

export function finishMoved(app: Service, chatId: number, leaverId: number) {
  const isOver = ({ status, moved_to, caller_id, callee_id }: CallRecord) =>
    status === "moved" && moved_to === chatId && (caller_id === leaverId || callee_id === leaverId)
  for (const call of callStore(app).table.filter(isOver)) finishCall(app, call, "ended")
}

/** Somebody was called into a running call, and didn't answer. */
export function noteMissed(app: Service, call: Omit<RungCall, "chat_id"> & Pick<CallRecord, "rang_at">) {
  const { caller_id, callee_id, rang_at } = call
  const chat_id = chatStore(app).between(caller_id, callee_id)?.id ?? 0
  const at = app.clock.stamp(rang_at - app.clock.now())
  finishCall(app, { ...call, ...noOffer(), chat_id, at, status: "ringing", tabs: {}, duration: 0 }, "missed")
}

type RungCall = Pick<CallRecord, "id" | "chat_id" | "caller_id" | "callee_id" | "call_type">

/** It rings no more. Whoever has missed it is told so; for others the notification that rang only goes quiet. */
export function pushCallEnd(app: Service, call: RungCall, missed: boolean) {
  const { id: call_id, chat_id, caller_id, callee_id, call_type } = call
  const what = call_type === "video" ? "видеозвонок" : "звонок"
  sendPush(app, callee_id, () => ({
    title: personOf(app, callee_id, caller_id).display_name,
    body: missed ? `Пропущенный ${what}` : `На ${what} уже ответили`,
    data: { type: "call_end", chat_id, call_id, silent: !missed },
  }))
}

interface RequestRecord extends CallRequest {
  from_id: number
  to_id: number
  message_id: number
  asked_at: number
}

/** Who asked whom to be allowed to call. */
export const callRequests = shared(({ state, clock }) => {
  const table = state.table<RequestRecord>("call_requests")
  return {
    table,
    /** What may still be answered. */
    pending: (fromId: number, toId: number, kind: CallKind) =>
      table.find(
        ({ from_id, to_id, type, status, asked_at }) =>
          from_id === fromId && to_id === toId && type === kind && status === "pending" && clock.now() - asked_at < DAY,
      ),
  }
})

export const requestView = ({ id, type, status, at }: RequestRecord): CallRequest => ({ id, type, status, at })

/** Why this person may not call that one; null when they may. */
export function refusalFor(app: Service, callerId: number, calleeId: number, kind: CallKind): CallRefusal | null {
  const refuse = (code: string, reason: string): CallRefusal => ({ ok: false, code, reason })
  const callee = app.accounts.users.get(calleeId)
  if (!callee || callerId === calleeId) return refuse("NO_USER", "Этому человеку нельзя позвонить")
  if (isBlocked(app, callerId, calleeId)) return refuse("BLOCKED", "Вы заблокировали этого пользователя")
  if (isBlocked(app, calleeId, callerId)) return refuse("BLOCKED", "Пользователь ограничил звонки от вас")
  const privacy = privacyOf(app, calleeId)
  if (privacy.always.includes(callerId)) return null
  const rule = privacy.never.includes(callerId)
    ? "nobody"
    : kind === "video"
      ? privacy.calls_video
      : privacy.calls_audio
  if (rule === "all") return null
  if (rule === "contacts" && contactsOf(app)(calleeId).some(({ user_id }) => user_id === callerId)) return null
  const asked = callRequests(app).pending(callerId, calleeId, kind)
  const calls = kind === "video" ? "видеозвонки" : "звонки"
  const whose = rule === "contacts" ? `принимает ${calls} только от своих контактов` : `не принимает ${calls}`
  return {
    ...refuse("PRIVACY", `${callee.display_name} ${whose}`),
    can_request: true,
    request: asked && requestView(asked),
  }
}
