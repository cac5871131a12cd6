/*
 * Asks the signed-in person to allow or refuse sign-ins that wait for approval, one question at a
 * time. Requests come from a list, loaded at the start and after every reconnect, and from socket
 * events, and both go through `take` into one queue. A set of known ids, which outlives the queue
 * entries, keeps a late list from asking again. A request leaves the queue when it is decided here
 * or elsewhere, closed or run out, and the next one then appears.
 */
import type { LoginApprovalRequest, LoginApprovalsReply } from "@contract/auth.ts"
import { useCallback, useEffect, useRef, useState } from "react"
import { formatTime, serverMs } from "@/core/base/dates.ts"
import { listen } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { useToast } from "@/core/ui/kit.ts"
import { DeviceQuestion } from "../shared/device-question.tsx"

/**
 * A request can stay on the screen up to this long after it has run out.
 */
const EXPIRY_CHECK_MS = 15_000
const OWN_HELP =
  "Пароль введён верно, но устройство не получит доступ, пока вы не разрешите. Если это не вы — отклоните и смените пароль."
const OTHER_HELP =
  "На других устройствах этого аккаунта вход не открыт, поэтому решает владелец. Разрешайте, только если уверены, что это он."
const TRUST_HELP = " Если разрешите, устройство станет доверенным: дальше вход с него — по паролю, без подтверждения."

interface Waiting extends LoginApprovalRequest {
  /** By this device's clock, which may be hours ahead of the server's. */
  until: number
}

const isOpen = ({ until }: Waiting) => until > Date.now()

/** The sign-ins that wait for this person's decision, the oldest first. */
function useRequests() {
  const { userId, on } = useApp(({ user, on }) => ({ userId: user.id, on }))
  const [queue, setQueue] = useState<Waiting[]>([])
  // Also those that have left the queue: a list on its way may still hold them.
  const known = useRef(new Set<string>())

  // The id is marked as known even if it never was in the queue, so a decision that arrives before
  // its request still keeps it out.
  const drop = useCallback((id: string) => {
    known.current.add(id)
    setQueue((old) => old.filter((request) => request.id !== id))
  }, [])

  useEffect(() => {
    if (!userId) return
    const take = (request: LoginApprovalRequest) => {
      if (!request.id) return
      // Must be read before the id is added. A known request only replaces its entry in the queue;
      // if it has already left, `map` finds nothing and it stays away. The first `until` is kept,
      // so a repetition doesn't prolong it.
      const isKnown = known.current.has(request.id)
      known.current.add(request.id)
      // Only the difference of the server's two times is used: 12:00 to 12:10 there means ten
      // minutes from now here, whatever this clock shows.
      const next = { ...request, until: Date.now() + serverMs(request.expires_at) - serverMs(request.at) }
      // The other device may ask to be trusted while it waits.
      setQueue((old) =>
        isKnown ? old.map((known) => (known.id === next.id ? { ...next, until: known.until } : known)) : [...old, next],
      )
    }
    // Keeps a list that arrives after the cleanup from filling the queue of the next account.
    let gone = false
    // A failed load stays silent; the next reconnect tries again.
    const load = () =>
      api<LoginApprovalsReply>("/api/auth/pending").then(
        ({ requests }) => {
          if (!gone) requests.forEach(take)
        },
        () => {},
      )
    void load()
    const stops = [
      on("login:pending", take),
      on("login:decided", ({ id }) => drop(id)),
      // Nobody repeats what was sent while this device had no connection.
      listen("vm:socket-connect", () => void load()),
    ]
    // Another account starts from nothing: its requests must not be taken for known ones.
    return () => {
      gone = true
      for (const stop of stops) stop()
      known.current.clear()
      setQueue([])
    }
  }, [userId, on, drop])

  // The effect depends on this flag and not on the queue, so new requests don't restart the
  // interval.
  const waiting = queue.length > 0
  useEffect(() => {
    if (!waiting) return
    // Returning the same array when nothing has run out spares React a render.
    const clock = setInterval(() => setQueue((old) => (old.every(isOpen) ? old : old.filter(isOpen))), EXPIRY_CHECK_MS)
    return () => clearInterval(clock)
  }, [waiting])

  return {
    userId,
    request: queue[0],
    drop,
    /** The server may offer it once more. */
    forget: (id: string) => void known.current.delete(id),
  }
}

export function LoginApprovals() {
  const { userId, request, drop, forget } = useRequests()
  const toast = useToast()
  // The question stays until the service has accepted the decision.
  const [decide, busy] = useAction(async ({ id }: LoginApprovalRequest, allow: boolean) => {
    try {
      await api(`/api/auth/pending/${id}/decide`, { method: "POST", body: { allow } })
      drop(id)
      if (allow) toast("Вход разрешён", "success")
      else toast("Вход отклонён. Смените пароль: его кто-то знает", "error")
    } catch (error) {
      // The order matters: `drop` marks the id as known and `forget` takes the mark away again.
      // The question closes, but the next loaded list may bring it back if the request is still
      // open.
      drop(id)
      forget(id)
      throw error
    }
  })

  if (!request) return null
  const own = request.user_id === userId
  // Closing the question sends no decision: it only hides the request here, and the other device
  // goes on waiting. The key gives each request a fresh dialog.
  return (
    <DeviceQuestion
      key={request.id}
      title={own ? "Кто-то входит в ваш аккаунт" : `@${request.username} входит в аккаунт`}
      onClose={() => drop(request.id)}
      device={request.device}
      details={`${request.ip ? `IP ${request.ip} · ` : ""}${formatTime(request.at)}`}
      text={(own ? OWN_HELP : OTHER_HELP) + (request.trust ? TRUST_HELP : "")}
    >
      <button type="button" className="btn primary block" disabled={busy} onClick={() => void decide(request, true)}>
        Разрешить вход
      </button>
      <button type="button" className="btn danger block" disabled={busy} onClick={() => void decide(request, false)}>
        Отклонить
      </button>
    </DeviceQuestion>
  )
}
