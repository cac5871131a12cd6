/*
 * Opens, lists and ends sessions, along with what hangs on them: push tokens, sockets and the
 * trust that lets a device in without approval. Password sign-in, registration and the QR flow all
 * open their sessions through the same function, which builds the reply with the tokens. Ending
 * one session and ending all the others share one path too. Trust rows are kept apart from
 * sessions and point to them by id, so they have to be removed separately.
 */
import type { AuthReply, SessionInfo, SessionsReply } from "../../contract/auth.ts"
import { hashOf, type LoginRecord, newSecret, type SessionRecord } from "../base/accounts.ts"
import { notFound } from "../base/failure.ts"
import type { OpenCall } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { releaseDevice } from "../chats/chat-ops.ts"
import { personFor } from "../people/people.ts"
import { pushTokens } from "../people/push.ts"

export interface Device {
  device: string
  install?: string
  ip: string
}

/**
 * Describes the calling device from what it says of itself and from its network address. A missing
 * name gets a general one, and an IPv4 address in IPv6 form loses its ::ffff: prefix.
 */
export const deviceOf = ({ body, ip }: OpenCall): Device => ({
  device: textOf(body.device, "устройство", 120, false) || "Неизвестное устройство",
  install: typeof body.install === "string" ? body.install.slice(0, 64) : undefined,
  ip: ip.replace(/^::ffff:/, ""),
})

/** Devices that sign in without an approval, by the hash of their token. */
export const trustTable = ({ state }: Service) =>
  state.table<{ id: string; user_id: number; session_id: string }>("trusted_devices")

/** Opens a session on the device and tells the person's other ones, but for the one that has let it in. */
export function openSession(
  app: Service,
  login: LoginRecord,
  device: Device,
  trust = false,
  approvedBy?: string,
): AuthReply {
  const { accounts, clock, sockets } = app
  const user = accounts.users.get(login.id)!
  const { session, refreshToken } = accounts.addSession({ user_id: user.id, ...device })
  sockets.sendTo(
    user.id,
    "session:new",
    () => ({ session_id: session.id, device: session.device, at: clock.stamp() }),
    // The new one has no connection yet.
    { exceptSession: approvedBy },
  )
  const trustToken = trust ? newSecret() : undefined
  // The token itself goes out once, in the reply; the table knows its hash. The session id is what
  // later tells whose trust to withdraw.
  if (trustToken) trustTable(app).put({ id: hashOf(trustToken), user_id: user.id, session_id: session.id })
  return {
    access_token: accounts.accessToken(session),
    refresh_token: refreshToken,
    session_id: session.id,
    user: personFor(app, user.id, user),
    enc_identity_priv: login.enc_identity_priv,
    ...(trustToken && { trust_token: trustToken }),
  }
}

/** Ends the session with its push tokens and its socket. A reason is told to the device. */
export function endSession(app: Service, session: SessionRecord, reason?: string) {
  // Trust rows are left alone here, so a device that signs out by itself stays trusted. Callers
  // that want the trust gone remove the rows themselves.
  app.accounts.sessions.remove(session.id)
  releaseDevice(app, session)
  for (const token of pushTokens(app).filter((row) => row.session_id === session.id)) pushTokens(app).remove(token.id)
  // Has to go out before the socket is dropped, or the device would never learn the reason.
  if (reason) {
    app.sockets.sendTo(session.user_id, "session:terminated", () => ({ reason }), { onlySession: session.id })
  }
  app.sockets.drop({ userId: session.user_id, sessionId: session.id })
}

/** Ends every session but one, and no other device is trusted any more. */
export function endOthers(
  app: Service,
  userId: number,
  keepSession?: string,
  reason = "Сеанс завершён с другого устройства",
) {
  // Without keepSession no id matches, and the caller's own session ends as well.
  const others = app.accounts.sessionsOf(userId).filter((session) => session.id !== keepSession)
  // A caller that passes undefined as the reason gets the default text, so these devices are told
  // something in that case too.
  for (const session of others) endSession(app, session, reason)
  // Looks at the person's trust rows and not at the sessions just ended: a device that signed out
  // earlier may still be trusted.
  for (const row of trustTable(app).filter((row) => row.user_id === userId && row.session_id !== keepSession)) {
    trustTable(app).remove(row.id)
  }
  return others.length > 0
}

/**
 * Goes by how the device name begins; whatever is neither Android nor iOS nor iPadOS counts as
 * web.
 */
const platformOf = (device: string): SessionInfo["platform"] =>
  device.startsWith("Android") ? "android" : /^(iOS|iPadOS)/.test(device) ? "ios" : "web"

export function sessions(app: Service) {
  const { http, accounts } = app

  const listFor = (own: SessionRecord): SessionsReply => ({
    sessions: accounts
      .sessionsOf(own.user_id)
      .sort((a, b) => b.last_seen_at.localeCompare(a.last_seen_at))
      .map(({ id, device, ip, created_at, last_seen_at }) => {
        const current = id === own.id
        return { id, device, platform: platformOf(device), ip, created_at, last_seen_at, current }
      }),
  })

  http.get("/api/sessions", ({ session }) => listFor(session))

  http.delete("/api/sessions/:id", ({ user, session, params }) => {
    const other = accounts.sessions.get(params.id!)
    // A session that is gone and one of another person look the same to the caller. The own
    // session may be ended here as well.
    if (other?.user_id !== user.id) throw notFound("Такого сеанса уже нет")
    endSession(app, other, "Сеанс завершён с другого устройства")
    // Otherwise the device could sign in again with its trust token and skip the approval.
    for (const row of trustTable(app).filter((row) => row.session_id === other.id)) trustTable(app).remove(row.id)
    return listFor(session)
  })

  http.post("/api/sessions/logout-others", ({ user, session }) => {
    endOthers(app, user.id, session.id)
    return listFor(session)
  })
}
