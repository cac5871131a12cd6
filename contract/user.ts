import type { ServerTime } from "./common.ts"

/** One person or bot, as every list, chat and message carries it. */
export interface User {
  id: number
  /** The public name without "@". */
  username: string
  display_name: string
  /** Server path of the picture; null without one. */
  avatar?: string | null
  about?: string
  created_at?: ServerTime
  online?: boolean
  last_seen_at?: ServerTime | null
  /** The person hides when they were last seen. */
  seen_hidden?: boolean
  is_bot?: boolean
  official?: boolean
  staff?: boolean
  premium?: boolean
  premium_until?: ServerTime | null
  /** X25519 identity key, base64. People without one can't receive chat keys. */
  identity_pub?: string | null
  /** A private name given by the reader in the contacts. */
  alias?: string | null
  /** The person confirmed their face. */
  face?: boolean
}

/** GET "/api/users" */
export interface UsersReply {
  users: User[]
}

/** GET "/api/users/<id>" */
export interface UserReply {
  user: User
}

/** GET "/api/users/resolve" */
export interface ResolvedUserReply {
  user?: User
}
