import type {
  AuthReply,
  LoginApprovalRequest,
  LoginApprovalState,
  LoginApprovalsReply,
  PendingLogin,
  PendingLoginReply,
} from "../../contract/auth.ts"
import { hashOf, type LoginRecord, newSecret, type UserRecord } from "../base/accounts.ts"
import { serverTime } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { confirmPassword } from "./passwords.ts"
import { type Device, openSession } from "./sessions.ts"

const WAIT_SECONDS = 600

interface Waiting {
  id: string
  login: LoginRecord
  secretHash: string
  device: Device
  trust: boolean
  at: number
  decision?: "approved" | "denied"
  answer?: AuthReply
}

// In memory: the answers hold tokens, and nobody waits longer than ten minutes.
const requests = shared(() => new Map<string, Waiting>())

function waitingIn(app: Service): Map<string, Waiting> {
  const list = requests(app)
  for (const [id, { at }] of list) if (at + WAIT_SECONDS * 1000 <= app.clock.now()) list.delete(id)
  return list
}

/** The account's own devices; while none is signed in, its owner. */
const decidersOf = ({ accounts }: Service, { id, owner_id }: LoginRecord) =>
  accounts.sessionsOf(id).length === 0 && owner_id ? owner_id : id

const requestOf = ({ accounts }: Service, { id, login, device, at, trust }: Waiting): LoginApprovalRequest => ({
  id,
  user_id: login.id,
  username: accounts.users.get(login.id)?.username ?? "",
  device: device.device,
  ip: device.ip,
  at: serverTime(at),
  expires_at: serverTime(at + WAIT_SECONDS * 1000),
  trust,
})

export function startPending(app: Service, login: LoginRecord, device: Device, trust: boolean): PendingLogin {
  const secret = newSecret()
  const waiting = { id: newSecret(), login, secretHash: hashOf(secret), device, trust, at: app.clock.now() }
  waitingIn(app).set(waiting.id, waiting)
  app.sockets.sendTo(decidersOf(app, login), "login:pending", () => requestOf(app, waiting))
  return {
    pending: true,
    login_id: waiting.id,
    secret,
    expires_in: WAIT_SECONDS,
    approver: app.accounts.sessionsOf(login.id).length > 0 ? "devices" : "owners",
    trust: true,
  }
}

/** Whoever waits with an old password must not be let in after it was changed. */
export function dropPending(app: Service, userId: number) {
  for (const waiting of waitingIn(app).values()) {
    if (waiting.login.id !== userId) continue
    waiting.decision = "denied"
    app.sockets.sendTo(decidersOf(app, waiting.login), "login:decided", () => ({ id: waiting.id }))
  }
}

export function approvals(app: Service) {
  const { http, accounts } = app

  http.open.post("/api/auth/login/pending/:id/poll", ({ params, body }): PendingLoginReply => {
    const waiting = waitingIn(app).get(params.id!)
    if (!waiting) return { status: "expired" }
    if (hashOf(String(body.secret)) !== waiting.secretHash) throw forbidden()
    if (typeof body.trust === "boolean") waiting.trust = body.trust
    if (waiting.decision !== "approved") return { status: waiting.decision ?? "waiting" }
    // Kept until the time is out: the first answer may have been lost on its way.
    waiting.answer ??= openSession(app, waiting.login, waiting.device, waiting.trust)
    return { status: "approved", ...waiting.answer }
  })

  http.get("/api/auth/pending", ({ user }): LoginApprovalsReply => {
    const open = [...waitingIn(app).values()].filter((row) => !row.decision && decidersOf(app, row.login) === user.id)
    return { requests: open.map((waiting) => requestOf(app, waiting)) }
  })

  http.post("/api/auth/pending/:id/decide", ({ user, params, body }) => {
    const waiting = waitingIn(app).get(params.id!)
    if (!waiting || decidersOf(app, waiting.login) !== user.id) throw notFound("Запроса на вход уже нет")
    if (waiting.decision) throw new Failure(409, "Этот вход уже решён на другом устройстве", "DECIDED")
    waiting.decision = body.allow === true ? "approved" : "denied"
    app.sockets.sendTo(user.id, "login:decided", () => ({ id: waiting.id }))
  })

  const stateOf = (user: UserRecord): LoginApprovalState => {
    const login = accounts.logins.get(user.id)!
    return { on: login.approval === true, has_code: login.recovery !== undefined, team: user.staff === true }
  }

  http.get("/api/me/login-approval", ({ user }) => stateOf(user))

  http.post("/api/me/login-approval", async ({ user, body }) => {
    const login = accounts.logins.get(user.id)!
    if (body.on === true && !login.recovery) throw badInput("Сначала получите код восстановления")
    if (body.on !== true) await confirmPassword(login, body.auth_key)
    login.approval = body.on === true
    accounts.logins.put(login)
    return stateOf(user)
  })
}
