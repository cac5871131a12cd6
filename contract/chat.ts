import type { Sealed, ServerTime } from "./common.ts"
import type { Message } from "./message.ts"
import type { User } from "./user.ts"

export type ChatType = "direct" | "group" | "channel" | "bot"
export type ChatRole = "owner" | "admin" | "member"

export interface ChatMember extends User {
  role?: ChatRole
}

/** One version of a chat's key, sealed by one user for another. */
export interface ReceivedKey {
  /** Missing means 1. */
  key_version?: number
  from_user_id: number
  sealed_key: Sealed
}

/** What a new member or a new key version is sent with. */
export interface SealedKeyEntry {
  user_id: number
  sealed_key: Sealed
  key_version?: number
}

/** What a channel has earned, for its administrators: sums in whole units of the currency. */
export interface PaidStats {
  active_subs: number
  /** The last 30 days. */
  month: {
    total: number
    subscriptions: number
    posts: number
    privates: number
    private_minutes: number
    tips: number
  }
  all: { total: number }
}

/** A chat as one member gets it: `unread`, the rights, `key` and the marks are the reader's own. */
export interface Chat {
  id: number
  type: ChatType
  /** The saved-messages chat. */
  saved?: boolean
  /** A chat of the service itself, named by its kind. */
  service?: string | null
  owner_service?: boolean
  name: string
  avatar?: string | null
  about?: string
  username?: string | null
  official?: boolean
  /** The other side of a direct or bot chat. */
  peer?: User | null
  members?: ChatMember[]
  members_count?: number
  key?: ReceivedKey | null
  unread?: number
  /** Unread mentions of the reader. */
  mentions?: number
  last_message?: Message | null
  /** The reader has deleted the chat up to this message; 0 or none: never. */
  cleared_to?: number
  /** Highest id that reached the other side. */
  delivered_id?: number
  pinned?: Message[]
  pinned_at?: ServerTime | null
  archived?: boolean
  muted?: boolean
  /** Muted for good: the year 9999. */
  muted_until?: ServerTime | null
  notify_mode?: "all" | "mentions"
  /** Seconds until new messages delete themselves; 0 or none: never. */
  ttl_sec?: number | null
  created_at?: ServerTime

  my_role?: ChatRole
  /** Only an explicit false takes a right away. */
  my_rights?: Record<string, boolean>
  /** What plain members may do; only an explicit false forbids. */
  perms?: Record<string, boolean>
  /** Seconds between two messages of a plain member; 0 or none: off. */
  slow_sec?: number
  can_post?: boolean
  blocked?: boolean
  blocked_by?: boolean
  banned?: boolean | { reason?: string }
  bot_stopped?: boolean
  /** The group's messages are split into topics. */
  topics?: boolean
  invite_code?: string | null
  auto_join?: boolean
  /** Waiting join requests. */
  requests?: number
  /** A member left: a client of the group makes a new key. */
  rekey?: boolean
  reportable?: boolean

  is_public?: boolean
  category?: string
  ads_enabled?: boolean
  signatures?: boolean
  comments?: boolean
  adult?: boolean
  adult_status?: "approved" | "rejected" | "pending"
  adult_note?: string
  /** Price of 30 days, in whole units of the currency. */
  sub_price?: number
  sub_until?: ServerTime | null
  closed?: boolean
  /** Price of a minute, in whole units of the currency. */
  private_price?: number
  can_buy?: boolean
  paid_stats?: PaidStats

  /** Highest id read on this device. The client's own field: never sent, never cached. */
  _readUpTo?: number
}

export interface ChatsReply {
  chats: Chat[]
}

export interface ChatReply {
  chat: Chat
}

/** POST "/api/chats/direct", "/api/chats/saved": `created` is false when the chat existed and keeps its keys. */
export interface ChatCreatedReply extends ChatReply {
  created?: boolean
}

/** GET "/api/chats/<id>/keys" */
export interface ChatKeysReply {
  keys: ReceivedKey[]
}

export interface JoinRequest {
  user: User
  at?: ServerTime
}

/** A channel or group as somebody outside sees it. */
export interface FoundChat extends Pick<Chat, "id" | "type" | "name" | "avatar" | "username" | "about" | "adult"> {
  members_count: number
  posts?: number
}

/** GET "/api/channels/resolve", by "invite", "username" or "id". */
export interface ResolvedChatReply {
  chat: FoundChat
  /** The reader is in it. */
  member: boolean
}

/** POST "/api/groups/<id>/join": the group, or that the request waits; `auto`: only for an administrator's device. */
export type JoinGroupReply = { member: true; chat: Chat } | { auto: boolean; member?: undefined; chat?: undefined }

/** GET "/api/groups/<id>/requests" */
export interface JoinRequestsReply {
  requests: JoinRequest[]
  key_versions?: number[]
}

/** GET and POST "/api/groups/<id>/admins/<user id>/rights": each of them, true or false. */
export interface AdminRightsReply {
  rights: Record<string, boolean>
}

/** Something done in a group. Never what was written: the service can't read it. */
export interface GroupLogEntry {
  id: number
  actor?: User | null
  /** Continues the actor's name. */
  text: string
  created_at: ServerTime
}

/** GET "/api/groups/<id>/log": newest first; "before" an entry's id for older ones. */
export interface GroupLogReply {
  entries: GroupLogEntry[]
  more: boolean
}

/** What the service tells about chats and who is in them. */
export interface ChatEvents {
  "chat:updated": Chat
  "chat:removed": { chat_id: number }
  presence: { user_id: number; online: boolean; last_seen_at?: ServerTime | null; seen_hidden?: boolean }
  typing: { chat_id: number; user_id: number; display_name: string; typing: boolean }
}

export interface ChatSignals {
  "presence:fg": boolean
  "typing:start": { chat_id: number }
  "typing:stop": { chat_id: number }
}
