/*
 * Registers people, signs them in, renews their tokens and signs them out. Clients first ask for
 * the salt of a login, then send a key in place of the password. A sign-in passes the limit on
 * wrong tries, the password, and then an approval from another device if the account asks for it;
 * a trusted device or a recovery code skips that last step. Registration checks everything before
 * it adds the user, so a refused form leaves no half-made account.
 */
import { createHmac } from "node:crypto"
import type { AuthReply, SaltReply, SessionReply } from "../../contract/auth.ts"
import { hashOf, newSecret } from "../base/accounts.ts"
import { humanExpired, notHuman } from "../base/captcha.ts"
import { badInput, Failure } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import { hashPassword, passwordMatches } from "../base/passwords.ts"
import type { Service } from "../base/service.ts"
import { personFor } from "../people/people.ts"
import { startPending, withdrawPending } from "./approvals.ts"
import { askToConfirm } from "./email.ts"
import { loginFor, usernameFor } from "./handles.ts"
import { findPromo } from "./invitations.ts"
import { newRecoveryCode, recoveryHash } from "./recovery.ts"
import { deviceOf, endSession, openSession, trustTable } from "./sessions.ts"

const TRIES = 3
const TRIES_MS = 15 * 60 * 1000
/**
 * 43 base64 characters and one = are 32 bytes; the 96 characters of the sealed key are 72 bytes,
 * with no padding.
 */
const KEY_32 = /^[A-Za-z0-9+/]{43}=$/
const SALT = /^[A-Za-z0-9+/]{22}==$/
const SEALED_KEY = /^[A-Za-z0-9+/]{96}$/
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

export function signIn(app: Service) {
  const { http, accounts, clock, state, proofs } = app
  const saltKey = state.secret("salts", newSecret)
  // Counted by the login as typed, whether or not anyone has it, and in memory only, so a restart
  // clears the counts.
  const wrongTries = new Map<string, { count: number; until: number }>()
  const trusted = trustTable(app)

  // A stable answer for logins that nobody has: else anyone could find out which ones exist.
  const saltOf = (login: string) =>
    accounts.byLogin(login)?.salt ??
    createHmac("sha256", saltKey).update(login).digest().subarray(0, 16).toString("base64")

  // Trimmed and lowercased just as loginFor stores it, so that " Anna" gets the salt of "anna".
  http.open.get(
    "/api/auth/salt",
    ({ query }): SaltReply => ({ salt: saltOf((query.login ?? "").trim().toLowerCase()) }),
  )

  http.open.post("/api/auth/register", async (call): Promise<AuthReply> => {
    const { body } = call
    const human = body.human as { challenge?: unknown } | undefined
    // Only looked at here and spent further down, so that a mistake in the form does not cost the
    // proof. A captcha, the other way in, is spent at once.
    if (human && !proofs.isValid(human.challenge)) throw humanExpired()
    if (!human && !proofs.spend(body.captcha)) throw notHuman()
    const device = deviceOf(call)
    const email = textOf(body.email, "почту", 120, false)
    const ref = textOf(body.ref, "промокод", 33, false)
    const name = textOf(body.display_name, "имя", 64, false)
    if (email && !EMAIL.test(email)) throw badInput("Почта указана неверно")
    for (const [value, form] of [
      [body.salt, SALT],
      [body.identity_pub, KEY_32],
      [body.enc_identity_priv, SEALED_KEY],
    ] as const) {
      if (typeof value !== "string" || !form.test(value)) throw badInput("Ключи аккаунта повреждены")
    }
    const password = await hashPassword(body.auth_key)
    // From here to addUser nothing is awaited. Two registrations with one name therefore cannot
    // both find it free, and an await in between would break that. The login is not checked yet;
    // loginFor compares the two.
    const username = usernameFor(app, body.username, "")
    const login = loginFor(app, body.login, username)
    // Not spent before: a corrected form may come with the same proof.
    if (human && !proofs.spend(human.challenge)) throw humanExpired()
    // Made last, when nothing can be refused any more. It leaves in the reply and stays only as a
    // hash.
    const code = newRecoveryCode()
    const user = accounts.addUser({
      username,
      display_name: name || username,
      identity_pub: body.identity_pub as string,
    })
    const record = accounts.logins.put({
      id: user.id,
      login,
      salt: body.salt as string,
      password,
      enc_identity_priv: body.enc_identity_priv as string,
      email: email || undefined,
      ref: ref && !findPromo(app, ref)?.off ? ref : undefined,
      recovery: { hash: recoveryHash(code), created_at: clock.stamp() },
    })
    askToConfirm(app, record)
    return {
      ...openSession(app, record, device),
      recovery_code: code,
      // No letters go out from here.
      ...(email && { email_status: "saved" as const }),
    }
  })

  http.open.post("/api/auth/login", async (call) => {
    const { body } = call
    const name = String(body.login ?? "")
      .trim()
      .toLowerCase()
    const tries = wrongTries.get(name)
    // Spent with every attempt that brings one, needed or not.
    const solved = proofs.spend(body.captcha)
    // After three wrong tries the fourth needs a captcha. The 15 minutes run anew from each wrong
    // try, and once they are over no captcha is asked.
    if (tries && tries.until > clock.now() && tries.count >= TRIES && !solved) throw notHuman()
    const login = accounts.byLogin(name)
    // An unknown login goes through the same check and gets the same answer as a wrong password.
    if (!(await passwordMatches(login, body.auth_key)) || !login) {
      // A count whose time has run out starts again at 1.
      const count = tries && tries.until > clock.now() ? tries.count + 1 : 1
      wrongTries.set(name, { count, until: clock.now() + TRIES_MS })
      throw new Failure(401, "Неверный логин или пароль", "WRONG_LOGIN")
    }

    const trust = body.trust_device === true
    const tokens = Array.isArray(body.trust_tokens) ? body.trust_tokens.slice(0, 5) : []
    // A token helps only the account it was given for. At most five are looked up, and one that is
    // unknown or belongs to somebody else is passed over without an error.
    const known = tokens.map((token) => trusted.get(hashOf(String(token)))).find((row) => row?.user_id === login.id)
    const code = textOf(body.recovery_code, "код восстановления", 40, false)
    const coded = code && login.recovery?.hash === recoveryHash(code)
    // Counts as a wrong try although the password was right, so codes cannot be guessed without
    // meeting the captcha.
    if (code && !coded) {
      wrongTries.set(name, { count: (tries?.count ?? 0) + 1, until: clock.now() + TRIES_MS })
      throw new Failure(403, "Неверный код восстановления", "WRONG_RECOVERY_CODE")
    }
    // Only a right password, with a right code if one was sent, clears the count.
    wrongTries.delete(name)
    const device = deviceOf(call)
    withdrawPending(app, login, device)
    // No session exists yet on this path: the reply comes from the pending request instead.
    if (login.approval && !known && !coded) return startPending(app, login, device, trust)

    const reply = openSession(app, login, device, trust)
    // The row has to follow the new session, because endOthers and the removal of a single session
    // find trust by session id.
    if (known) {
      // The device keeps one token: the new one, else the one it came with.
      if (trust) trusted.remove(known.id)
      else trusted.put({ ...known, session_id: reply.session_id })
    }
    return reply
  })

  http.open.post("/api/auth/refresh", ({ body }): SessionReply => {
    const token = String(body.refresh_token ?? "")
    const session = accounts.openRefreshToken(token)
    const user = session && accounts.users.get(session.user_id)
    // Covers a session that has ended as well as a user who has been removed.
    if (!session || !user) throw new Failure(401, "Сеанс завершён", "SESSION_TERMINATED")
    if (typeof body.device === "string" && body.device) session.device = body.device.slice(0, 120)
    return {
      refresh_token: accounts.nextRefreshToken(session, token),
      access_token: accounts.accessToken(session),
      session_id: session.id,
      user: personFor(app, user.id, user),
    }
  })

  // With the refresh token only: the access token may have run out long ago.
  http.open.post("/api/auth/logout", ({ body }) => {
    // A token that opens nothing is no error: the device is signed out either way. No reason is
    // passed, as the device itself has asked.
    const session = accounts.openRefreshToken(body.refresh_token)
    if (session) endSession(app, session)
  })
}
