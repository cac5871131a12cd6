import type { CallRequest } from "./calls.ts"
import type { Sealed, ServerTime } from "./common.ts"
import type { User } from "./user.ts"

export type MessageType = "e2e" | "text" | "system"

/** The rights a channel post is sold under. */
export type PostAccess =
  /** Price of the post in millionths of the currency. */
  { price: number; subs?: never } | { subs: true; price?: never }

/** An inline button of a bot or of the service. */
export interface BotButton {
  label: string
  /** Text to send. */
  value?: string
  url?: string
  /** Address of a web app. */
  web_app?: string
  /** Callback data. */
  callback?: string
  action?: string
  session_id?: string
  login_id?: number | string
  channel_id?: number
  username?: string
  need?: number
}

export interface ReplyKeyboard {
  rows: { text: string; web_app?: string; request?: "contact" | "location" }[][]
  one_time?: boolean
  placeholder?: string
}

export interface Invoice {
  title: string
  /** Hundredths of the currency. */
  total_amount: number
  currency: string
  /** What the balance pays, in whole units of the app's currency. */
  vlm_amount?: number
}

export interface GiftRecord {
  from: User | null
  to: User
  emoji: string
  title: string
  edition_no?: number
  supply?: number
  /** Attached sum in whole units of the currency. */
  attached_vlm?: number
  message?: string
}

export interface EscrowRecord {
  id: number
  status: string
  /** Whole units of the currency. */
  amount: number
  title: string
}

export interface ExternalFile {
  url: string
  kind?: string
  name?: string
  mime?: string
  /** Bytes. */
  size?: number
}

export interface MessageMeta {
  /** The send id given by the sending device; with the sender it is unique. */
  client_id?: string
  album?: string
  album_i?: number
  /** Media that can be opened one time. */
  once?: "image" | "video"
  /** The server holds the file only until every recipient has confirmed the download. */
  ephemeral?: boolean
  mention_all?: boolean
  mentions?: number[]
  silent?: boolean
  forward?: { from: string }
  author?: string
  access?: PostAccess
  paid?: boolean
  parse_mode?: "html" | "markdown" | "markdownv2"
  buttons?: BotButton[]
  reply_keyboard?: ReplyKeyboard
  remove_keyboard?: boolean
  invoice?: Invoice
  link_button?: { label: string; url: string }
  call?: { type: string; status: string; duration?: number }
  call_request?: CallRequest
  live?: { until?: ServerTime; stopped?: boolean; minutes?: number }
  gift?: GiftRecord
  escrow?: EscrowRecord
  external?: ExternalFile
  /** The options of a poll that is not sealed. */
  poll?: { options?: string[] }
  purged?: boolean
}

export interface Reaction {
  emoji: string
  count: number
  /** The reader's own. */
  me: boolean
}

export interface PollState {
  /** Number of options. */
  n: number
  multi: boolean
  anon: boolean
  quiz: boolean
  counts: number[]
  total: number
  /** Indexes that the reader chose. */
  mine: number[]
  closed: boolean
  correct?: number | null
}

export interface ReadMark {
  user_id: number
  read_at: ServerTime
}

export interface QuotedMessage {
  id: number
  sender_id?: number
  sender_name: string
  type: MessageType
  content: string
  meta: MessageMeta
  has_file: boolean
}

export interface LockedPost {
  kind: string
  /** Whole units of the currency. */
  price?: number
  sub_price?: number
}

/** A message as one reader gets it from the server. */
export interface Message {
  /** Rises across all chats. */
  id: number
  chat_id: number
  sender_id: number
  sender: User
  type: MessageType
  /** "e2e": sealed JSON payload; "text", "system": plain text. */
  content: Sealed | string
  key_version?: number
  meta: MessageMeta
  created_at: ServerTime
  edited_at?: ServerTime | null
  expires_at?: ServerTime | null
  reads: ReadMark[]
  reactions: Reaction[]
  played_by?: number[]
  once_opened?: number[]
  /** `at` in milliseconds. */
  live_last?: { data: Sealed; at: number } | null
  poll?: PollState | null
  views?: number
  comments?: number
  /** Server path of the file; null after it was removed. */
  file_url?: string | null
  locked?: LockedPost
  reply_to?: QuotedMessage | null
  topic_id?: number | null
}

/** GET "/api/chats/<id>/messages", oldest first */
export interface MessagesReply {
  messages: Message[]
}

/** GET "/api/chats/<id>/messages/at": `after` is false when nothing lies at or after the time. */
export interface MessageAtReply {
  id?: number
  after?: boolean
}

export interface MessageReply {
  message: Message
}

/** GET "/api/messages/<id>/reactions" */
export interface ReactorsReply {
  users: (Pick<User, "id" | "display_name" | "username" | "avatar"> & { emoji: string })[]
}

/** GET "/api/messages/<id>/voters" */
export interface VotersReply {
  voters: (Pick<User, "id" | "display_name" | "username" | "avatar"> & { option: number })[]
}

/** POST "/api/translate" */
export interface TranslateReply {
  text: string
  /** Code of the language that it was written in. */
  from: string
}

/** POST "/api/transcribe" */
export interface TranscribeReply {
  text: string
}

/** POST "/api/summarize" */
export interface SummarizeReply {
  summary: string
}

/** POST "/api/uploads" */
export interface UploadReply {
  id: string
}

/** GET and PUT "/api/uploads/<id>": bytes held, from the start on. */
export interface UploadStateReply {
  received: number
}

/** What the service tells about messages. */
export interface MessageEvents {
  "message:new": Message
  /** `topic_id`: only what was said in it was read, though older messages may wait elsewhere in the group. */
  "message:read": { chat_id: number; user_id: number; message_ids: number[]; read_at: ServerTime; topic_id?: number }
  "message:delivered": { chat_id: number; up_to: number }
  "message:edited": Message
  "message:deleted": { chat_id: number; message_id: number }
  /** The server let go of the file. */
  "message:purged": { chat_id: number; message_id: number }
  "message:reactions": { chat_id: number; message_id: number; reactions: Reaction[] }
  "message:played": { chat_id: number; message_id: number; user_id: number }
  "message:once": { chat_id: number; message_id: number; user_id: number }
  "message:poll": { chat_id: number; message_id: number; poll: PollState }
  /** Views by message id. */
  "message:views": { chat_id: number; views: Record<string, number> }
  /** A reminder that the person set on a message; `where` is the chat's name. */
  reminder: { chat_id?: number; message_id?: number; where?: string }
}

export interface MessageSignals {
  delivered: { chat_id: number; id: number }
}
