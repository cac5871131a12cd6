import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import type { Sealed, ServerTime } from "../../contract/common.ts"
import type { Clock } from "./clock.ts"
import { timeMs } from "./clock.ts"
import { Failure } from "./failure.ts"
import type { State, Table } from "./state.ts"

/** A person or a bot, as others may know them. What signs them in lies apart, in `LoginRecord`. */
export interface UserRecord {
  id: number
  username: string
  display_name: string
  avatar: string | null
  /** A person's words about themself, a bot's description. */
  about: string
  created_at: ServerTime
  last_seen_at: ServerTime | null
  identity_pub: string | null
  premium_until?: ServerTime | null
  is_bot?: boolean
  official?: boolean
  staff?: boolean
  face?: "admin" | "moderation"
  /** Has confirmed to be of age. */
  adult?: boolean
}

export interface LoginRecord {
  /** The user's id. */
  id: number
  login: string
  salt: string
  /** Slow hash of the auth key, which is a password to the service. */
  password: { salt: string; hash: string }
  enc_identity_priv: Sealed
  enc_mnemonic?: Sealed
  email?: string
  email_confirmed?: boolean
  /** Whom the person named as their inviter, or a promo code. */
  ref?: string
  recovery?: { hash: string; created_at: ServerTime }
  /** New devices wait until one of the signed-in ones lets them in. */
  approval?: boolean
  /** Decides on sign-ins while no device of the account is signed in. */
  owner_id?: number
  keep_media?: boolean
  tour_seen?: boolean
  /** Milliseconds. */
  username_changed_at?: number
}

export interface SessionRecord {
  id: string
  user_id: number
  /** With this token the device may delete the account without the password. */
  duress_hash?: string
  device: string
  install?: string
  ip: string
  created_at: ServerTime
  last_seen_at: ServerTime
  /** Hashes of the refresh token in use and of the one that follows it. */
  refresh: string
  refresh_next?: string
}

export interface Accounts {
  users: Table<UserRecord>
  logins: Table<LoginRecord>
  sessions: Table<SessionRecord>
  addUser(user: Pick<UserRecord, "username" | "display_name"> & Partial<UserRecord>): UserRecord
  byLogin(login: string): LoginRecord | undefined
  /** Also by a name that the person had before. */
  byUsername(username: string): UserRecord | undefined
  rename(user: UserRecord, username: string): void
  /** Frees the person's names. What others need to read old messages stays in `departed`. */
  removeUser(user: UserRecord): void
  departed: Table<{ id: number; identity_pub: string | null }>
  isPremium(user: UserRecord): boolean

  sessionsOf(userId: number): SessionRecord[]
  addSession(session: Pick<SessionRecord, "user_id" | "device" | "install" | "ip">): {
    session: SessionRecord
    refreshToken: string
  }
  accessToken(session: SessionRecord): string
  /** The session that the access token belongs to; fails with a 401. */
  openToken(token: string): SessionRecord
  openRefreshToken(token: unknown): SessionRecord | undefined
  /** The refresh token that follows this one. The same one again, as long as that has not been used. */
  nextRefreshToken(session: SessionRecord, token: string): string
}

const ACCESS_SECONDS = 15 * 60
const SEEN_EVERY = 60_000

/** For random secrets only: they are too long to be tried out. */
export const hashOf = (secret: string) => createHash("sha256").update(secret).digest("base64url")
export const newSecret = () => randomBytes(32).toString("base64url")

export function createAccounts(state: State, clock: Clock): Accounts {
  const users = state.table<UserRecord>("users")
  const logins = state.table<LoginRecord>("logins")
  const sessions = state.table<SessionRecord>("sessions")
  const formerNames = state.table<{ id: string; user_id: number }>("former_names")
  const departed = state.table<{ id: number; identity_pub: string | null }>("departed")
  const usersNamed = users.index((user) => user.username)
  const loginsNamed = logins.index((login) => login.login)
  const formerNamesOf = formerNames.index((name) => name.user_id)

  const key = state.secret("tokens", newSecret)
  const sign = (text: string) => createHmac("sha256", key).update(text).digest()
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url")

  return {
    users,
    logins,
    sessions,
    departed,
    addUser: (user) =>
      users.put({
        avatar: null,
        about: "",
        created_at: clock.stamp(),
        last_seen_at: null,
        identity_pub: null,
        ...user,
        id: state.nextId("users"),
      }),
    byLogin: (login) => loginsNamed(login)[0],
    byUsername: (username) => usersNamed(username)[0] ?? users.get(formerNames.get(username)?.user_id ?? 0),
    rename(user, username) {
      formerNames.put({ id: user.username, user_id: user.id })
      formerNames.remove(username)
      user.username = username
      users.put(user)
    },
    removeUser(user) {
      departed.put({ id: user.id, identity_pub: user.identity_pub })
      for (const name of formerNamesOf(user.id)) formerNames.remove(name.id)
      logins.remove(user.id)
      users.remove(user.id)
    },
    isPremium: (user) => Boolean(user.premium_until && user.premium_until > clock.stamp()),

    sessionsOf: sessions.index((session) => session.user_id),
    addSession(fields) {
      const id = newSecret().slice(0, 20)
      const refreshToken = `${id}.${newSecret()}`
      const at = clock.stamp()
      const session = { ...fields, id, created_at: at, last_seen_at: at, refresh: hashOf(refreshToken) }
      return { session: sessions.put(session), refreshToken }
    },
    accessToken(session) {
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
      if (given.length !== right.length || !timingSafeEqual(given, right)) throw refused
      const claims = JSON.parse(Buffer.from(payload, "base64url").toString()) as { sid: string; exp: number }
      const session = sessions.get(claims.sid)
      if (!session) throw new Failure(401, "Сеанс завершён", "SESSION_TERMINATED")
      if (claims.exp * 1000 <= clock.now()) throw new Failure(401, "Сеанс нужно обновить", "TOKEN_EXPIRED")
      if (clock.now() - timeMs(session.last_seen_at) > SEEN_EVERY) {
        session.last_seen_at = clock.stamp()
        sessions.put(session)
      }
      return session
    },
    openRefreshToken(token) {
      if (typeof token !== "string") return undefined
      const session = sessions.get(token.split(".")[0]!)
      const hash = hashOf(token)
      return session && (hash === session.refresh || hash === session.refresh_next) ? session : undefined
    },
    nextRefreshToken(session, token) {
      // Made from the token itself: an answer that was lost on its way can be given once more.
      const next = `${session.id}.${sign(`refresh:${token}`).toString("base64url")}`
      session.refresh = hashOf(token)
      session.refresh_next = hashOf(next)
      sessions.put(session)
      return next
    },
  }
}
