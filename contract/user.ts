import type { FoundChat } from "./chat.ts"
import type { ServerTime } from "./common.ts"

/** One person or bot, as every list, chat and message carries it. */
export interface User {
  id: number
  /** The public name without "@". */
  username: string
  display_name: string
  /** Server path of the picture; null without one. */
  avatar?: string | null
  /** What a bot tells of itself. */
  about?: string
  /** What a person tells about themself. */
  bio?: string
  created_at?: ServerTime
  online?: boolean
  last_seen_at?: ServerTime | null
  /** The person hides when they were last seen. */
  seen_hidden?: boolean
  is_bot?: boolean
  official?: boolean
  staff?: boolean
  premium?: boolean
  /** X25519 identity key, base64. People without one can't receive chat keys. */
  identity_pub?: string | null
  /** A private name given by the reader in the contacts. */
  alias?: string | null
  city?: string | null
  /** Who speaks through a bot of the service: its staff desk, or the 18+ channel check. False for everybody else. */
  face?: "admin" | "moderation" | false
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

/** GET "/api/users/<id>/relation" */
export interface RelationReply {
  contact: boolean
}

/** GET "/api/contacts" */
export interface ContactsReply {
  contacts: User[]
}

/** GET "/api/search" */
export interface SearchReply {
  users: User[]
  bots: User[]
  chats: FoundChat[]
}

/** GET "/api/bots/find" */
export interface BotsFoundReply {
  bots: { user_id: number; username: string; name: string; about: string }[]
}
