import type { ChatRole, ChatType } from "../../contract/chat.ts"
import type { Sealed, ServerTime } from "../../contract/common.ts"
import type { MessageMeta, MessageType, ReadMark } from "../../contract/message.ts"

export interface ChatRecord {
  id: number
  type: ChatType
  saved?: boolean
  /** The kind of a chat that the service itself leads. */
  service?: string
  name: string
  avatar?: string | null
  about?: string
  created_at: ServerTime
  ttl_sec?: number
  /** Newest version of the chat key; 0 in bot chats and channels. */
  key_version: number
  /** A member left with the current key in hand. */
  rekey?: boolean
  perms?: Record<string, boolean>
  slow_sec?: number
  topics?: boolean
  invite_code?: string | null
  auto_join?: boolean
  requests?: { user_id: number; at: ServerTime }[]
  /** Removed by an administrator: the link lets them in again only after a member has added them. */
  expelled?: number[]
  /** Message ids, newest pin first. */
  pinned: number[]
  banned?: { reason?: string }
  channel?: ChannelRecord
  /** Ends of the paid subscriptions of those who have left, by their ids: they may come back. */
  left_subs?: Record<string, ServerTime>
}

/** What only channels have. */
export interface ChannelRecord {
  /** Its public name. */
  username: string
  is_public: boolean
  category: string
  ads_enabled: boolean
  signatures: boolean
  comments: boolean
  adult: boolean
  adult_status?: "approved" | "rejected" | "pending"
  /** Whole units of the currency; 0: not sold. */
  sub_price: number
  private_price: number
  closed: boolean
}

export interface MemberRecord {
  /** "<chat id>:<user id>" */
  id: string
  chat_id: number
  user_id: number
  role: ChatRole
  rights?: Record<string, boolean>
  read_to: number
  /** The same within single topics, by their ids; 0 is the general part. */
  topic_reads?: Record<number, number>
  delivered_to: number
  /** Messages up to this id are gone for this member: the chat was deleted here. */
  cleared_to: number
  /** Out of the list until the next message. */
  hidden?: boolean
  pinned_at?: ServerTime | null
  archived?: boolean
  muted_until?: ServerTime | null
  notify_mode?: "mentions"
  joined_at?: ServerTime
  /** End of the paid subscription. */
  sub_until?: ServerTime | null
}

export interface PollRecord {
  n: number
  multi: boolean
  anon: boolean
  /** Index of the right option; null in a plain poll. */
  correct: number | null
  closed: boolean
  votes: Record<string, number[]>
}

export interface MessageRecord {
  id: number
  chat_id: number
  sender_id: number
  type: MessageType
  content: Sealed | string
  key_version?: number
  meta: MessageMeta
  created_at: ServerTime
  edited_at?: ServerTime
  expires_at?: ServerTime
  reply_to_id?: number
  topic_id?: number
  /** Name of the stored file; it is the only key to its bytes. */
  file?: string
  /** Who still has to confirm the download (ephemeral) or to open it (one view) before the file goes. */
  awaiting?: number[]
  /** Signed-in devices that may still fetch an ephemeral file: their owners' other ones can't give it to them. */
  devices?: string[]
  reads: ReadMark[]
  /** One a person, in the order they came. */
  reactions: { user_id: number; emoji: string }[]
  played_by?: number[]
  once_opened?: number[]
  /** When each reader first saw the post, by their id. */
  seen_at?: Record<string, ServerTime>
  /** Who has paid for the post. */
  unlocked_by?: number[]
  hidden_for?: number[]
  live_last?: { data: Sealed; at: number }
  poll?: PollRecord
  /** Only the send id is left: a late repeat of the send must not bring a deleted message back. */
  gone?: boolean
}

/** A message before it is stored. */
export type Draft = Pick<MessageRecord, "content"> &
  Partial<Omit<MessageRecord, "id" | "chat_id" | "sender_id" | "content" | "created_at">> & { type: MessageType }

/** One version of a chat's key: what every member was sent, sealed for that member alone. */
export interface KeyRecord {
  /** "<chat id>:<version>" */
  id: string
  chat_id: number
  version: number
  sealed: Record<string, { from_user_id: number; sealed_key: Sealed }>
}
