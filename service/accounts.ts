/*
 * Keeps users and sessions in tables of the given state and issues signed access tokens for the
 * sessions. `accessToken` puts user id, session id and expiry into a JWT sealed with HMAC-SHA256.
 * `openToken` checks that seal before it parses the claims, then looks the session up, so removing
 * a session's row cuts off its tokens before they expire.
 */
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import type { ServerTime } from "../contract/common.ts"
import type { Clock } from "./clock.ts"
import { Failure } from "./failure.ts"
import type { State, Table } from "./state.ts"

/** A person or a bot. What signs them in lies apart, in the logins. */
export interface UserRecord {
  id: number
  username: string
  display_name: string
  avatar: string | null
  about: string
  created_at: ServerTime
  last_seen_at: ServerTime | null
  identity_pub: string | null
  premium_until?: ServerTime | null
  is_bot?: boolean
  official?: boolean
  staff?: boolean
  face?: boolean
}

export interface SessionRecord {
  id: string
  user_id: number
  device: string
  install?: string
  ip: string
  created_at: ServerTime
  last_seen_at: ServerTime
}

export interface Accounts {
  users: Table<UserRecord>
  sessions: Table<SessionRecord>
  sessionsOf(userId: number): SessionRecord[]
  accessToken(session: SessionRecord): string
  /** The session that the token belongs to; fails with a 401. */
  openToken(token: string): SessionRecord
  isPremium(user: UserRecord): boolean
}

const ACCESS_SECONDS = 15 * 60

export function createAccounts(state: State, clock: Clock): Accounts {
  const users = state.table<UserRecord>("users")
  const sessions = state.table<SessionRecord>("sessions")
  const secrets = state.table<{ id: string; value: string }>("secrets")
  // The stored value is used again on later calls over the same state; a fresh one would refuse
  // all tokens issued before.
  const secret = Buffer.from(
    (secrets.get("tokens") ?? secrets.put({ id: "tokens", value: randomBytes(32).toString("hex") })).value,
    "hex",
  )
  const sign = (text: string) => createHmac("sha256", secret).update(text).digest()
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url")

  return {
    users,
    sessions,
    sessionsOf: sessions.index((session) => session.user_id),
    accessToken(session) {
      // The expiry is in whole seconds, the clock in milliseconds: at 1,700,000,500 ms it is
      // 1,700,000 + 900 = 1,700,900.
      const exp = Math.floor(clock.now() / 1000) + ACCESS_SECONDS
      const text = `${encode({ alg: "HS256", typ: "JWT" })}.${encode({ sub: session.user_id, sid: session.id, exp })}`
      return `${text}.${sign(text).toString("base64url")}`
    },
    openToken(token) {
      const refused = new Failure(401, "Нужно войти заново", "UNAUTHORIZED")
      const [head, payload, seal] = token.split(".")
      if (!head || !payload || !seal) throw refused
      const given = Buffer.from(seal, "base64url")
      const right = sign(`${head}.${payload}`)
      // `timingSafeEqual` throws on buffers of unequal length, so lengths are compared first.
      if (given.length !== right.length || !timingSafeEqual(given, right)) throw refused
      const claims = JSON.parse(Buffer.from(payload, "base64url").toString()) as { sid: string; exp: number }
      const session = sessions.get(claims.sid)
      // Checked before expiry: an outdated token of an ended session reports SESSION_TERMINATED,
      // not TOKEN_EXPIRED.
      if (!session) throw new Failure(401, "Сеанс завершён", "SESSION_TERMINATED")
      if (claims.exp * 1000 <= clock.now()) throw new Failure(401, "Сеанс нужно обновить", "TOKEN_EXPIRED")
      return session
    },
    isPremium: (user) => Boolean(user.premium_until && user.premium_until > clock.stamp()),
  }
}
