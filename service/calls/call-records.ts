import type { CallKind, CallRefusal, Candidate, Description } from "../../contract/calls.ts"
import { type Service, shared } from "../base/service.ts"
import { isBlocked } from "../people/blocks.ts"
import { contactsOf, privacyOf } from "../people/person-records.ts"

/** A call between two people, kept for the list of calls too. */
export interface CallRecord {
  id: number
  chat_id: number
  caller_id: number
  callee_id: number
  call_type: CallKind
  status: "ringing" | "active" | "ended" | "missed" | "declined"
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
}

export const callStore = shared(({ state }) => {
  const table = state.table<CallRecord>("calls")
  const byLife = table.index(({ status }) => status === "ringing" || status === "active")
  return {
    table,
    /** Ringing or running, the oldest first. */
    live: () => byLife(true),
    liveBetween: (one: number, other: number) =>
      byLife(true).find(
        ({ caller_id: caller, callee_id: callee }) =>
          (caller === one && callee === other) || (caller === other && callee === one),
      ),
  }
})

export const otherSide = ({ caller_id, callee_id }: CallRecord, userId: number) =>
  caller_id === userId ? callee_id : caller_id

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
  const calls = kind === "video" ? "видеозвонки" : "звонки"
  const whose = rule === "contacts" ? `принимает ${calls} только от своих контактов` : `не принимает ${calls}`
  return { ...refuse("PRIVACY", `${callee.display_name} ${whose}`), can_request: true }
}
