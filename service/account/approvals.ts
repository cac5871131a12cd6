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
import { confirmPassword } from "../base/passwords.ts"
import { type Service, shared } from "../base/service.ts"
import { type Device, endSession, openSession } from "./sessions.ts"

const WAIT_SECONDS = 600

interface Waiting {
  id: string
  login: LoginRecord
  secretHash: string
  device: Device
  trust: boolean
  at: number
  decision?: "approved" | "denied"
  /** Of an approved one; `taken` when its device has come for it. */
  answer?: AuthReply
  taken?: boolean
}

// In memory: the answers hold tokens, and nobody waits longer than ten minutes.
const requests = shared(() => new Map<string, Waiting>())

function waitingIn(app: Service): Map<string, Waiting> {
  const list = requests(app)
  for (const waiting of list.values()) if (waiting.at + WAIT_SECONDS * 1000 <= app.clock.now()) forget(app, waiting)
  return list
}

function forget(app: Service, { id, answer, taken }: Waiting) {
  requests(app).delete(id)
  // Allowed, but the device has given up: it must not stay among the person's others.
  const unused = answer && !taken && app.accounts.sessions.get(answer.session_id)
  if (unused) endSession(app, unused)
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

/** Asks whoever decides, and once more when the waiting device has changed its wish to be trusted. */
const ask = (app: Service, waiting: Waiting) =>
  app.sockets.sendTo(decidersOf(app, waiting.login), "login:pending", () => requestOf(app, waiting))
const tellDecided = (app: Service, { id, login }: Waiting) =>
  app.sockets.sendTo(decidersOf(app, login), "login:decided", () => ({ id }))

/** Cancelled and tried again, it is still one sign-in: nobody has to decide on the old try. */
export function withdrawPending(app: Service, login: LoginRecord, { install }: Device) {
  for (const old of waitingIn(app).values()) {
    if (old.login.id !== login.id || !install || old.device.install !== install) continue
    forget(app, old)
    tellDecided(app, old)
  }
}

export function startPending(app: Service, login: LoginRecord, device: Device, trust: boolean): PendingLogin {
  const secret = newSecret()
  const waiting = { id: newSecret(), login, secretHash: hashOf(secret), device, trust, at: app.clock.now() }
  waitingIn(app).set(waiting.id, waiting)
  ask(app, waiting)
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
    tellDecided(app, waiting)
  }
}

export function approvals(app: Service) {
  const { http, accounts, clock } = app
  clock.everySecond(() => void waitingIn(app))

  http.open.post("/api/auth/login/pending/:id/poll", ({ params, body }): PendingLoginReply => {
    const waiting = waitingIn(app).get(params.id!)
    if (!waiting) return { status: "expired" }
    if (hashOf(String(body.secret)) !== waiting.secretHash) throw forbidden()
    // Whoever decides is told of it; after the decision nothing is added to what they allowed.
    if (!waiting.decision && typeof body.trust === "boolean" && body.trust !== waiting.trust) {
      waiting.trust = body.trust
      ask(app, waiting)
    }
    if (waiting.decision !== "approved") return { status: waiting.decision ?? "waiting" }
    if (!waiting.answer || !accounts.sessions.get(waiting.answer.session_id)) return { status: "denied" }
    // Kept until the time is out: the first answer may have been lost on its way.
    waiting.taken = true
    return { status: "approved", ...waiting.answer }
  })

  http.get("/api/auth/pending", ({ user }): LoginApprovalsReply => {
    const open = [...waitingIn(app).values()].filter((row) => !row.decision && decidersOf(app, row.login) === user.id)
    return { requests: open.map((waiting) => requestOf(app, waiting)) }
  })

  http.post("/api/auth/pending/:id/decide", ({ user, session, params, body }) => {
    const waiting = waitingIn(app).get(params.id!)
    if (!waiting || decidersOf(app, waiting.login) !== user.id) throw notFound("Запроса на вход уже нет")
    if (waiting.decision) throw new Failure(409, "Этот вход уже решён на другом устройстве", "DECIDED")
    waiting.decision = body.allow === true ? "approved" : "denied"
    // At once: this device then counts the new one among the others.
    if (waiting.decision === "approved") {
      waiting.answer = openSession(app, waiting.login, waiting.device, waiting.trust, session.id)
    }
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
