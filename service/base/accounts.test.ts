/*
 * Drives the account endpoints of one running service over real HTTP and sockets: sign-in, tokens,
 * sessions, approvals, names, privacy and deletion. Tests make their own people with `newPerson`
 * or a registration, send requests through `ask`, and wait for pushed events through `listen`. The
 * service and its clock are shared by the whole run, and a test that moves the clock forward does
 * not turn it back, so a token taken in one test should not be carried into another.
 */
import { io, type Socket } from "socket.io-client"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { derivePasswordKeys } from "../../client/src/core/base/crypto.ts"
import type {
  AuthReply,
  LoginApprovalsReply,
  MeReply,
  PendingLogin,
  PendingLoginReply,
  QrStartReply,
  RecoveryCodeReply,
  SessionReply,
  SessionsReply,
} from "../../contract/auth.ts"
import type { ChatReply } from "../../contract/chat.ts"
import type { UserReply } from "../../contract/user.ts"
import { newPerson, type Person } from "../../tests/harness/people.ts"
import { STAFF } from "../account/staff.ts"
import { type RunningService, startService } from "../start.ts"

// Replaces Vitest's default of five seconds per test; hooks such as `beforeAll` keep their own
// limit.
vi.setConfig({ testTimeout: 30_000 })

let service: RunningService
/**
 * Filled by the tests and emptied of connections in `afterAll`, so a test that fails halfway
 * leaves no socket open.
 */
const sockets: Socket[] = []

beforeAll(async () => {
  // Port 0 lets the system pick a free port. The two entries give two origins of the same service,
  // which the tests use as mirrors 0 and 1.
  service = await startService({ ports: [0, 0], test: true })
})
afterAll(async () => {
  for (const socket of sockets) socket.close()
  await service.close()
})

interface Options {
  body?: unknown
  token?: string
  key?: string
  mirror?: 0 | 1
}

/** The answer's JSON with its status. */
async function ask<T = object>(method: string, path: string, { body, token, key, mirror = 0 }: Options = {}) {
  const headers: Record<string, string> = { "Content-Type": "application/json" }
  if (token) headers.Authorization = `Bearer ${token}`
  if (key) headers["Idempotency-Key"] = key
  // A string goes out as it stands, which lets a test send broken JSON. The string "null"
  // therefore arrives as a JSON null, while undefined sends no body at all.
  const sent = body === undefined ? undefined : typeof body === "string" ? body : JSON.stringify(body)
  const response = await fetch(service.origins[mirror] + path, { method, headers, body: sent })
  // The answer is spread after the HTTP code, so a `status` field of its own replaces it: a poll
  // reads "waiting" or "approved" here, and a number such as 403 only when the answer carries no
  // such field.
  return { status: response.status, ...((await response.json()) as T & { error?: string; code?: string }) }
}

/**
 * The token from the person's creation, which is not renewed here; once the clock has moved past
 * its 15 minutes it is refused.
 */
const tokenOf = (person: Person) => person.tokens.access_token

/**
 * `more` is spread last and may override the login, key or device. A sign-in that succeeds adds
 * one more session to the account.
 */
async function logIn<T = AuthReply>(person: Person, more?: object) {
  return ask<T>("POST", "/api/auth/login", {
    body: { login: person.login, auth_key: person.authKey, device: "Второе", ...more },
  })
}

/** A connected socket, and the next event by its name. */
async function listen(token: string, mirror = 0) {
  // With reconnection off, a socket that the service closes stays closed, so the tests can check
  // what holds after that.
  const socket = io(service.origins[mirror]!, { auth: { token }, transports: ["websocket"], reconnection: false })
  sockets.push(socket)
  // Listening starts when `heard` is called and ends with the first event. Call it before the
  // request that causes the event, or the event may be missed, and call it again for the next one
  // of the same name.
  const heard = <T>(event: string) => new Promise<T>((done) => socket.once(event, done))
  await heard("connect")
  return { socket, heard }
}

test("an answer lost on one mirror comes again from the other, and the work is done once", async () => {
  const anna = await newPerson(service.origins[0]!)
  const path = "/api/auth/recovery-code"
  const request = { token: tokenOf(anna), body: { auth_key: anna.authKey }, key: "k1" }
  // Makes the service drop its next answer to this method and path, so the call below rejects
  // although its work may be done.
  await ask("POST", "/test/lose-next", { body: { method: "POST", path } })
  await expect(ask("POST", path, request)).rejects.toThrow()
  // The retry goes to both mirrors at once with the same key; equal codes show that they share one
  // record of the finished request.
  const [first, second] = await Promise.all([
    ask<RecoveryCodeReply>("POST", path, { ...request, mirror: 1 }),
    ask<RecoveryCodeReply>("POST", path, { ...request, mirror: 0 }),
  ])
  expect(second).toEqual(first)
  const boris = await newPerson(service.origins[0]!)
  // The key counts per account: "k1" sent by another person is a request of its own and gets its
  // own code.
  const foreign = await ask<RecoveryCodeReply>("POST", path, { ...request, token: tokenOf(boris) })
  expect(foreign.recovery_code).toEqual(expect.any(String))
  expect(foreign.recovery_code).not.toBe(first.recovery_code)
  const next = await ask<RecoveryCodeReply>("POST", path, { ...request, key: "k2" })
  expect(next.recovery_code).not.toBe(first.recovery_code)

  // A sign-in repeated with its key is one; with another password it is a guess.
  const signIn = { login: anna.login, auth_key: anna.authKey }
  const entered = await ask<AuthReply>("POST", "/api/auth/login", { key: "k4", body: signIn })
  expect(await ask("POST", "/api/auth/login", { key: "k4", body: signIn })).toEqual({ ...entered, repeated: true })
  // Changing the letter case makes another auth key. The known idempotency key must not hand out
  // the stored sign-in for it.
  const guess = { ...signIn, auth_key: anna.authKey.toLowerCase() }
  expect(await ask("POST", "/api/auth/login", { key: "k4", body: guess })).toMatchObject({ code: "WRONG_LOGIN" })

  // Under a known key nothing else is done, and nothing else is answered.
  const report = { kind: "user", target_id: boris.user.id, reason: "spam" }
  const told = (body: object) => ask("POST", "/api/reports", { token: tokenOf(anna), key: "k5", body })
  // Sent together under one key, the two differ in their reason. The first is carried out, and the
  // second is refused rather than given an answer to something it did not ask.
  const both = await Promise.all([told(report), told({ ...report, reason: "fraud" })])
  expect(both).toMatchObject([{ duplicate: false }, { status: 409, code: "OTHER_REQUEST" }])
  expect(await told({ ...report, reason: "fraud" })).toMatchObject({ status: 409 })
  // This is not the stored answer, which says `duplicate: false`: with an auth key added the
  // request is handled anew, and the report is then found to exist already.
  expect(await told({ ...report, auth_key: anna.authKey })).toMatchObject({ duplicate: true })
  expect(await told(report)).toEqual({ ...both[0], repeated: true })

  // A refusal is not kept: the same request goes through once it is allowed.
  const late = { token: "a.b.c", key: "k3", body: { on: true } }
  // "a.b.c" has the three parts of a token but a seal of the wrong length, so it ends in a 401.
  // Key "k3" must stay free for the next call.
  expect(await ask("POST", "/api/me/keep-media", late)).toMatchObject({ status: 401 })
  expect(await ask("POST", "/api/me/keep-media", { ...late, token: tokenOf(anna) })).toMatchObject({ status: 200 })
})

test("a refresh token holds until its successor is used", async () => {
  const { tokens } = await newPerson(service.origins[0]!)
  const refresh = (refresh_token?: string) =>
    ask<SessionReply>("POST", "/api/auth/refresh", { body: { refresh_token } })
  const first = await refresh(tokens.refresh_token)
  // The successor is computed from the token itself, so using the same token twice gives the same
  // successor. A client that lost the first answer can simply ask again.
  const again = await refresh(tokens.refresh_token)
  expect(again.refresh_token).toBe(first.refresh_token)
  // The session holds the hashes of two tokens. After the first refresh these are T0 and T1; using
  // T1 moves them on to T1 and T2, so T0 matches neither and gets a 401 below.
  const second = await refresh(first.refresh_token)
  expect(second.refresh_token).not.toBe(first.refresh_token)
  expect(await refresh(tokens.refresh_token)).toMatchObject({ status: 401 })
  expect(await ask("GET", "/api/me", { token: second.access_token })).toMatchObject({ status: 200 })

  // Logging out needs only the refresh token. The access token has not expired, yet it fails at
  // once because its session is gone.
  await ask("POST", "/api/auth/logout", { body: { refresh_token: second.refresh_token } })
  expect(await ask("GET", "/api/me", { token: second.access_token })).toMatchObject({ code: "SESSION_TERMINATED" })
  expect(await refresh(second.refresh_token)).toMatchObject({ status: 401 })
})

test("bad input gets a clear refusal, and others notice nothing", async () => {
  const anna = await newPerson(service.origins[0]!)
  const boris = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  // Boris is the bystander: connected through the other mirror, he must keep both his socket and
  // his session through all that follows.
  const { socket } = await listen(tokenOf(boris), 1)
  const huge = JSON.stringify({ username: "x".repeat(3_000_000) })
  // Run in order with Anna's token. "[1]" and "null" are valid JSON but no objects, and must end
  // as an ordinary "not found" instead of a server error.
  const cases: [method: string, path: string, body: unknown, status: number][] = [
    ["POST", "/api/contacts", "{broken", 400],
    ["POST", "/api/contacts", "[1]", 404],
    ["POST", "/api/contacts", "null", 404],
    ["POST", "/api/contacts", huge, 413],
    ["POST", "/api/contacts", { username: { deep: [] } }, 404],
    ["DELETE", `/api/sessions/${boris.tokens.session_id}`, undefined, 404],
    ["POST", "/api/auth/pending/nobody/decide", { allow: true }, 404],
    ["PATCH", "/api/privacy", { last_seen: "everyone" }, 400],
    ["PATCH", "/api/me/username", { username: "vellomirk_help" }, 409],
    ["PATCH", "/api/me/username", { username: boris.user.username }, 409],
    ["POST", "/api/me/login", { login: boris.login }, 409],
    ["GET", "/api/users/99999", undefined, 404],
    ["GET", "/api/nothing", undefined, 404],
    ["DELETE", "/api/me", {}, 403],
    ["DELETE", "/api/me", undefined, 403],
  ]
  for (const [method, path, body, status] of cases) {
    const answer = await ask(method, path, { token, body })
    // The second argument names the failing case in the report. The pattern wants a text beginning
    // with a Russian capital or "@", so a raw English error message would fail.
    expect(answer, `${method} ${path}`).toMatchObject({ status, error: expect.stringMatching(/^[А-Я@]/) })
  }
  // Malformed events get no reply, so their effect is checked through the next one: an answer to
  // `ice:get` on the same socket shows that the connection survived them.
  socket.emit("presence:fg", { deep: [] })
  socket.emit("delivered", null)
  socket.emit("live:loc")
  const alive = await new Promise((done) => socket.emit("ice:get", null, done))
  expect(alive).toMatchObject({ ice_servers: [{ username: "call" }] })
  // Also covers the attempt above to end Boris's session with Anna's token.
  expect(await ask("GET", "/api/me", { token: tokenOf(boris) })).toMatchObject({ status: 200 })
})

test("with login approval a new device waits for a signed-in one", async () => {
  const anna = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  const phone = await listen(token)
  const eve = await newPerson(service.origins[0]!)
  expect(await ask("POST", "/api/me/login-approval", { token, body: { on: true } })).toMatchObject({ on: true })

  const announced = phone.heard<{ id: string }>("login:pending")
  // The password is right, yet no tokens come back, only an id and a secret to poll with.
  const pending = await logIn<PendingLogin>(anna)
  expect(pending).toMatchObject({ pending: true, approver: "devices", expires_in: 600 })
  const { id } = await announced
  // The waiting device has no access token, so the secret from its own sign-in proves who is
  // asking. `trust` asks to be let in without waiting next time.
  const poll = (secret = pending.secret, trust = false) =>
    ask<PendingLoginReply>("POST", `/api/auth/login/pending/${pending.login_id}/poll`, { body: { secret, trust } })
  expect(await poll()).toMatchObject({ status: "waiting" })

  const { requests } = await ask<LoginApprovalsReply>("GET", "/api/auth/pending", { token })
  expect(requests).toMatchObject([{ id, device: "Второе", user_id: anna.user.id }])
  const decide = (by: string) => ask("POST", `/api/auth/pending/${id}/decide`, { token: by, body: { allow: true } })
  // Eve is signed in, but to another account. She gets the same 404 as for a request that does not
  // exist.
  expect(await decide(tokenOf(eve))).toMatchObject({ status: 404 })
  // The id is also known to the approving devices, so it is not enough without the secret.
  expect(await poll("guessed")).toMatchObject({ status: 403 })
  // The first wait for this event is used up, so a new one is needed. A change of `trust` while
  // waiting is announced again, letting the phone show what it is about to allow.
  const changed = phone.heard("login:pending")
  expect(await poll(pending.secret, true)).toMatchObject({ status: "waiting" })
  expect(await changed).toMatchObject({ id, trust: true })

  const decided = phone.heard("login:decided")
  expect(await decide(token)).toMatchObject({ status: 200 })
  expect(await decided).toEqual({ id })
  // Approval reaches the new device through its poll, which now carries the tokens and, since
  // trust was asked for, a trust token.
  const entered = await poll(pending.secret, true)
  expect(entered).toMatchObject({ status: "approved", user: { id: anna.user.id }, trust_token: expect.any(String) })
  // The first answer may have been lost.
  expect(await poll(pending.secret, true)).toEqual(entered)

  const trust_tokens = [(entered as AuthReply).trust_token]
  expect(await logIn(anna, { trust_tokens })).toMatchObject({ access_token: expect.any(String) })
  // A recovery code may be typed loosely: "AB-CD" is sent as "ab cd" and must still be accepted.
  const code = anna.tokens.recovery_code!.toLowerCase().replaceAll("-", " ")
  expect(await logIn(anna, { recovery_code: code })).toMatchObject({ access_token: expect.any(String) })
  expect(await logIn(anna, { recovery_code: "AAAAA" })).toMatchObject({ code: "WRONG_RECOVERY_CODE" })

  // Ending all other sessions ends the trust in them.
  await ask("POST", "/api/sessions/logout-others", { token })
  // The trust token worked a moment ago; now the same sign-in has to wait for approval again.
  expect(await logIn(anna, { trust_tokens })).toMatchObject({ pending: true })
})

test("a sign-in cancelled and tried again is one to allow, and only the other devices are warned of it", async () => {
  const anna = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  // Two signed-in devices: the phone uses the session from the account's creation, the tablet a
  // second one. This login comes before approval is switched on, so it does not wait.
  const [phone, tablet] = [await listen(token), await listen((await logIn(anna)).access_token)]
  await ask("POST", "/api/me/login-approval", { token, body: { on: true } })
  // The same install id marks both attempts as coming from one device, so the second replaces the
  // first instead of standing beside it.
  const enter = () => logIn<PendingLogin>(anna, { install: "i".repeat(24) })
  const poll = ({ login_id, secret }: PendingLogin) =>
    ask("POST", `/api/auth/login/pending/${login_id}/poll`, { body: { secret } })
  const withdrawn = phone.heard("login:decided")
  // The elements are awaited in turn, so `first` is surely the older request. The phone hears that
  // it was withdrawn and may drop it from its list.
  const [first, again] = [await enter(), await enter()]
  expect(await withdrawn).toEqual({ id: first.login_id })
  expect(await poll(first)).toMatchObject({ status: "expired" })
  const { requests } = await ask<LoginApprovalsReply>("GET", "/api/auth/pending", { token })
  expect(requests.map(({ id }) => id)).toEqual([again.login_id])

  const warned = vi.fn()
  phone.socket.on("session:new", warned)
  // Both waits begin before the decision is sent. The phone learns that the request is settled,
  // the tablet that a new session exists.
  const [decided, joined] = [phone.heard("login:decided"), tablet.heard("session:new")]
  await ask("POST", `/api/auth/pending/${again.login_id}/decide`, { token, body: { allow: true } })
  expect([await decided, await joined]).toMatchObject([{ id: again.login_id }, { device: "Второе" }])
  // The phone made the decision itself and needs no warning. This is checked only after the tablet
  // has had its event.
  expect(warned).not.toHaveBeenCalled()

  // Allowed, but nobody waits for it any more.
  const devices = async () => (await ask<SessionsReply>("GET", "/api/sessions", { token })).sessions.length
  // Phone, tablet and the sign-in just allowed, whose session exists although its device has not
  // fetched the tokens.
  expect(await devices()).toBe(3)
  // 600,000 ms are the 600 seconds a pending sign-in lasts. That is ten minutes, less than the 15
  // of an access token, so `token` still works for counting the devices.
  await ask("POST", "/test/clock", { body: { advance_ms: 600_000 } })
  // Polled, as the unclaimed session need not vanish in the same moment the clock moves.
  await expect.poll(devices).toBe(2)
})

test("a session ended from elsewhere hears why and loses its access at once", async () => {
  const anna = await newPerson(service.origins[0]!)
  const second = await logIn(anna)
  // Connected through mirror 1, while the session is ended through mirror 0: the notice has to
  // cross between them.
  const lost = await listen(second.access_token, 1)
  // Both waits are set up before the DELETE, since the reason and the disconnect may follow each
  // other closely.
  const reason = lost.heard<{ reason: string }>("session:terminated")
  const closed = lost.heard<string>("disconnect")
  const token = tokenOf(anna)
  const left = await ask<SessionsReply>("DELETE", `/api/sessions/${second.session_id}`, { token })
  expect(left.sessions).toMatchObject([{ id: anna.tokens.session_id, current: true }])
  expect((await reason).reason).toBe("Сеанс завершён с другого устройства")
  // Socket.IO's own reason for a close made by the server, as opposed to a lost connection.
  expect(await closed).toBe("io server disconnect")
  expect(await ask("GET", "/api/me", { token: second.access_token })).toMatchObject({ code: "SESSION_TERMINATED" })
  // A new connection with the ended session's token must fail too, even before the token's time is
  // up.
  const refused = io(service.origins[0]!, { auth: { token: second.access_token }, reconnection: false })
  sockets.push(refused)
  const error = await new Promise<Error>((done) => refused.once("connect_error", done))
  expect(error.message).toContain("unauthorized")
})

test("a password change asks for the old one and shuts out whoever knows it", async () => {
  const anna = await newPerson(service.origins[0]!)
  const second = await logIn(anna)
  // The salt stays the same, so the new auth key differs through the password alone. The encrypted
  // private key is sent back unchanged, as this test does not open it.
  const { password, salt } = { password: "новый пароль", salt: anna.salt }
  const { authKey } = await derivePasswordKeys(password, salt)
  const { enc_identity_priv } = anna.tokens
  const body = { new_salt: salt, new_auth_key: authKey, enc_identity_priv, logout_others: true }
  // Without an argument `auth_key` is undefined and JSON leaves it out, so the service sees a
  // request with no old password at all.
  const change = (auth_key?: string) =>
    ask("POST", "/api/me/password", { token: tokenOf(anna), body: { ...body, auth_key } })
  expect(await change()).toMatchObject({ code: "PASSWORD_REQUIRED" })
  // The new key is offered in place of the old one: a valid key, but not the one in force.
  expect(await change(authKey)).toMatchObject({ code: "PASSWORD_WRONG" })
  expect(await change(anna.authKey)).toMatchObject({ others_signed_out: true })
  expect(await ask("GET", "/api/me", { token: second.access_token })).toMatchObject({ status: 401 })
  expect(await logIn(anna)).toMatchObject({ status: 401, code: "WRONG_LOGIN" })
  // `anna` still holds the old key, so the new one is put over it.
  expect(await logIn({ ...anna, authKey })).toMatchObject({ status: 200 })
})

test("wrong tries bring the captcha, each token good once; an unknown login has a steady salt", async () => {
  const login = "nobody_here"
  const salt = () => ask<{ salt: string }>("GET", `/api/auth/salt?login=${login}`)
  // Asking for a login that does not exist gives the same salt each time; a changing one would
  // show that there is no such account. Its 24 characters are 16 bytes in base64.
  expect(await salt()).toEqual(await salt())
  expect((await salt()).salt).toHaveLength(24)
  // 43 letters and one "=" are the base64 form of 32 bytes, so the guess has the shape of a real
  // auth key and fails as a wrong password, not as bad input.
  const guess = (captcha?: string) =>
    ask("POST", "/api/auth/login", { body: { login, auth_key: `${"A".repeat(43)}=`, captcha } })
  // Sent one after another, so that exactly three failures are counted before the next try has to
  // bring a captcha.
  for (let i = 0; i < 3; i++) expect(await guess()).toMatchObject({ code: "WRONG_LOGIN" })
  expect(await guess()).toMatchObject({ code: "CAPTCHA_REQUIRED" })
  const { token } = await ask<{ token: string }>("POST", "/api/captcha")
  // The captcha only gets the guess looked at; it is still wrong. Sending the same token again
  // counts as sending none.
  expect(await guess(token)).toMatchObject({ code: "WRONG_LOGIN" })
  expect(await guess(token)).toMatchObject({ code: "CAPTCHA_REQUIRED" })
})

test("what is refused changes nothing", async () => {
  // Two captchas are fetched because a token is good for one try, and the form is sent twice.
  const { token: captcha } = await ask<{ token: string }>("POST", "/api/captcha")
  const { token: second } = await ask<{ token: string }>("POST", "/api/captcha")
  const key = `${"A".repeat(43)}=`
  const form = { login: "corrected", username: "corrected_name", salt: `${"A".repeat(22)}==`, auth_key: key }
  const keys = { identity_pub: key, enc_identity_priv: "A".repeat(96) }
  const register = (more: object) =>
    ask<AuthReply>("POST", "/api/auth/register", { body: { ...form, ...keys, ...more } })
  // The refused attempt uses the same login and username as the next one. Had it kept either, the
  // second registration would fail as taken.
  expect(await register({ captcha, ref: "x".repeat(40) })).toMatchObject({ status: 400 })
  const anna = await register({ captcha: second })
  expect(anna).toMatchObject({ status: 200 })

  // A new avatar goes together with a blank name. The request is refused as a whole, so the avatar
  // must stay null.
  const profile = new FormData()
  profile.set("avatar", new File(["photo"], "photo.png"))
  profile.set("display_name", " ")
  // `ask` would declare the body as JSON. Here no Content-Type is set, so that `fetch` adds the
  // multipart one with its boundary.
  const headers = { Authorization: `Bearer ${anna.access_token}` }
  const refused = await fetch(`${service.origins[0]}/api/me`, { method: "PATCH", headers, body: profile })
  expect(refused.status).toBe(400)
  expect((await ask<MeReply>("GET", "/api/me", { token: anna.access_token })).user.avatar).toBeNull()
})

test("a connection lost while typing in a chat that was blocked since harms nobody", async () => {
  const anna = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  const keys = [{ user_id: anna.user.id, sealed_key: "c2VhbGVk" }]
  const { chat } = await ask<ChatReply>("POST", "/api/chats/saved", { token, body: { keys } })
  const { socket } = await listen(token)
  // Waiting for the acknowledgement makes sure that the typing is on record before the chat is
  // blocked and the socket closed.
  expect(await socket.emitWithAck("typing:start", { chat_id: chat.id })).toEqual({ ok: true })
  await ask("POST", "/test/chat", { body: { chat_id: chat.id, banned: { reason: "" } } })
  socket.close()
  // The service notices the closed socket a little later, hence the poll. It must get as far as
  // marking the person offline although their chat is blocked by then.
  await expect.poll(async () => (await ask<MeReply>("GET", "/api/me", { token })).user).toMatchObject({ online: false })
})

test("an old @name leads to its owner and is nobody else's", async () => {
  const anna = await newPerson(service.origins[0]!)
  const boris = await newPerson(service.origins[0]!)
  const old = anna.user.username
  const rename = (person: Person, username: string) =>
    ask<UserReply>("PATCH", "/api/me/username", { token: tokenOf(person), body: { username } })
  expect((await rename(anna, `@${old.toUpperCase()}_2`)).user.username).toBe(`${old}_2`)
  // Nobody bears the old name now, but it still belongs to Anna and cannot be taken.
  expect(await rename(boris, old)).toMatchObject({ code: "TAKEN" })
  // A free name is refused as well, because the last change was a moment ago.
  expect(await rename(anna, `${old}_3`)).toMatchObject({ code: "TOO_EARLY" })
  const found = await ask<UserReply>("GET", `/api/users/resolve?username=${old}`, { token: tokenOf(boris) })
  expect(found.user.id).toBe(anna.user.id)
})

test("who hides when they were last seen is seen by nobody but themself", async () => {
  const anna = await newPerson(service.origins[0]!)
  const boris = await newPerson(service.origins[0]!)
  // An open socket is what makes Anna online for the checks below.
  await listen(tokenOf(anna))
  const seenBy = async (reader: Person) =>
    (await ask<UserReply>("GET", `/api/users/${anna.user.id}`, { token: tokenOf(reader) })).user
  expect(await seenBy(boris)).toMatchObject({ online: true, seen_hidden: false })
  await ask("PATCH", "/api/privacy", { token: tokenOf(anna), body: { last_seen: "nobody" } })
  // Hiding the last visit hides being online too: she is still connected, yet Boris sees her as
  // offline and is told that the time is hidden.
  expect(await seenBy(boris)).toMatchObject({ online: false, seen_hidden: true, last_seen_at: null })
  expect(await seenBy(anna)).toMatchObject({ online: true })
})

test("a device's duress token ends the account; its key stays for those who hold its messages", async () => {
  const anna = await newPerson(service.origins[0]!)
  const boris = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  const duress = "d".repeat(43)
  // The duress token stands in for the password, but the access token is still needed.
  const wipe = () => ask("DELETE", "/api/me", { token, body: { duress } })
  // Refused while the device has registered no such token, so a made-up one deletes nothing.
  expect(await wipe()).toMatchObject({ status: 403 })
  await ask("POST", "/api/me/duress-token", { token, body: { token: duress } })
  // A second device sets a token and removes it again. The tokens are kept per session, so the
  // first device's one must still work afterwards.
  const other = { token: (await logIn(anna)).access_token }
  await ask("POST", "/api/me/duress-token", { ...other, body: { token: "e".repeat(43) } })
  await ask("DELETE", "/api/me/duress-token", other)
  expect(await wipe()).toMatchObject({ status: 200 })
  expect(await logIn(anna)).toMatchObject({ code: "WRONG_LOGIN" })
  const gone = await ask<UserReply>("GET", `/api/users/${anna.user.id}`, { token: tokenOf(boris) })
  // The account is gone and its name replaced, but the public key is still given out, for those
  // who have to read old messages.
  expect(gone.user).toMatchObject({ display_name: "Удалённый аккаунт", identity_pub: anna.user.identity_pub })
})

test("a computer signs in by QR, once and only with the key that the phone saw", async () => {
  const anna = await newPerson(service.origins[0]!)
  // 43 characters are the length of 32 bytes in base64url without padding.
  const pub = "p".repeat(43)
  const offer = await ask<QrStartReply>("POST", "/api/qr/start", { body: { pub, device: "Windows · Chrome" } })
  // The computer has no account yet and polls with the secret that it alone got with the offer;
  // the code is what the phone reads.
  const poll = () => ask("POST", `/api/qr/${offer.code}/poll`, { body: { secret: offer.secret } })
  const token = tokenOf(anna)
  expect(await poll()).toMatchObject({ status: "waiting", seen: false })
  // Reading the offer has an effect: from now on the computer's poll reports it as seen.
  expect(await ask("GET", `/api/qr/${offer.code}`, { token })).toMatchObject({ pub, device: "Windows · Chrome" })
  expect(await poll()).toMatchObject({ seen: true })
  const approve = (key: string) =>
    ask("POST", `/api/qr/${offer.code}/approve`, { token, body: { pub: key, sealed: "c2VhbGVk" } })
  // The phone repeats the key it was shown. Another key is refused, and the offer stays open for
  // the right one.
  expect(await approve("q".repeat(43))).toMatchObject({ status: 400 })
  expect(await approve(pub)).toMatchObject({ status: 200 })
  expect(await poll()).toMatchObject({
    sealed: "c2VhbGVk",
    user: { id: anna.user.id },
    access_token: expect.any(String),
  })
})

test("Premium, the clock and the staff account answer to the tests", async () => {
  const anna = await newPerson(service.origins[0]!)
  const token = tokenOf(anna)
  await ask("POST", "/test/premium", { body: { user_id: anna.user.id, on: true } })
  expect((await ask<MeReply>("GET", "/api/me", { token })).user.premium).toBe(true)

  // The account's salt is drawn at random when it is created, so the test has to ask for it, as a
  // client does, before it can derive the auth key.
  const { salt } = await ask<{ salt: string }>("GET", `/api/auth/salt?login=${STAFF.login}`)
  const { authKey } = await derivePasswordKeys(STAFF.password, salt)
  const team = await ask<AuthReply>("POST", "/api/auth/login", { body: { login: STAFF.login, auth_key: authKey } })
  expect(await ask("GET", "/api/team/alerts", { token: team.access_token })).toMatchObject({ total: 0 })
  // The same path with an ordinary person's token: being signed in is not enough.
  expect(await ask("GET", "/api/team/alerts", { token })).toMatchObject({ status: 403 })

  // Sixteen minutes pass the 15 that an access token lasts. The session itself still exists, so
  // the code is TOKEN_EXPIRED, which a client can answer with a refresh, and not
  // SESSION_TERMINATED.
  await ask("POST", "/test/clock", { body: { advance_ms: 16 * 60 * 1000 } })
  expect(await ask("GET", "/api/me", { token })).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" })
})
