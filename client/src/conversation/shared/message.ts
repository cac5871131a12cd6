import type { EscrowRecord, GiftRecord, LockedPost, Message } from "@contract/message.ts"

/** A card of a web address, made by the sender: readers ask nobody for it. */
export interface LinkPreview {
  url: string
  site: string
  title: string
  description: string
  /** Data URL of a small picture. */
  image?: string
}

/** The story that a text answers. */
export interface StoryReplyRef {
  kind: string
  text?: string
  reaction?: string
}

interface TextPayload {
  t: "text"
  text: string
  preview?: LinkPreview
  story?: StoryReplyRef
}

export type MediaKind = "image" | "video" | "voice" | "file"

export interface MediaPayload {
  t: MediaKind
  name: string
  mime: string
  /** Bytes of the plain file. */
  size?: number
  /** Pixels. */
  w?: number | null
  h?: number | null
  duration_ms?: number
  /** Data URL of a tiny picture, shown until the media is there. */
  thumb?: string
  /** The caption; empty without one. */
  text: string
  /** Can be opened one time. */
  once?: boolean
  /** A round video message. */
  round?: boolean
  /** Loudness of a voice message, 0 to 100 each. */
  wave?: number[]
  /** Where an unsealed file lies. */
  url?: string
}

export interface LocationPayload {
  /** "live": the first point; later ones come in `live_last`. */
  t: "location" | "live"
  /** Degrees. An address that was typed has only a title. */
  lat?: number
  lon?: number
  /** Metres. */
  acc?: number
  title?: string
  text?: undefined
}

export interface ContactPayload {
  t: "contact"
  user_id?: number
  name: string
  username?: string | null
  /** Server path. */
  avatar?: string | null
  phone?: string
  text?: undefined
}

export interface PollPayload {
  t: "poll"
  q: string
  options: string[]
  text?: undefined
}

export interface MoneyPayload {
  t: "vlm"
  /** Whole units of the asset. */
  amount: number
  asset: string
  note: string
  tx_id?: number | string
  text?: undefined
}

/** Of the message that tells of a transfer: the service takes it once, whoever writes it. */
export const paymentSendId = (txId: number | string) => `tx-${txId}`

export interface GiveawayPayload {
  t: "giveaway"
  id: number
  /** Whole units of the currency. */
  total: number
  /** How many people share it. */
  count: number
  mode: string
  note: string
  text?: undefined
}

type NoticePayload =
  | { t: "system"; text: string }
  | { t: "gift"; text: string; gift: GiftRecord }
  | { t: "escrow"; text: string; escrow: EscrowRecord }
  | { t: "locked"; text: string; locked: LockedPost }
  /** What can't be opened, or not yet. */
  | { t: "error"; text: string }
  /** A kind that this client doesn't know. */
  | { t: "other"; text: string }

export type MessagePayload =
  | TextPayload
  | MediaPayload
  | LocationPayload
  | ContactPayload
  | PollPayload
  | MoneyPayload
  | GiveawayPayload
  | NoticePayload

export interface ReplyQuote {
  id: number
  name: string
  preview: string
  payload?: MessagePayload
}

/** A message as the conversation shows it: the server's fields, its opened content, and what this device adds. */
export interface ChatMessage extends Omit<Message, "id"> {
  /** A text ("tmp-" and the `client_id`) until the server has taken the message. */
  id: number | string
  payload: MessagePayload
  replyTo?: ReplyQuote
  client_id?: string
  /** On its way or queued. */
  pending?: boolean
  /** A new text of it is on its way. */
  saving?: boolean
  /** Why the last try failed. */
  failed?: string | null
  /** The outbox tries again by itself. */
  netFail?: boolean
  /** The plain file of what was sent or restored on this device. */
  localBlob?: Blob
  /** The parts of an album, gathered by the message list. */
  albumItems?: ChatMessage[]
}

export type ServerChatMessage = ChatMessage & { id: number }
/** As the server sent it: what was opened stays off the disk. */
export function rowOf(message: Message | ServerChatMessage): Message {
  const { payload, replyTo, localBlob, client_id, albumItems, saving, ...row } = message as ServerChatMessage
  return row
}

export type MediaMessage = ChatMessage & { payload: MediaPayload }

/** Only what the server has can be answered, forwarded, pinned or reported. */
export const hasServerId = (message: ChatMessage): message is ServerChatMessage => typeof message.id === "number"

/** The same from the first try of a send to the server's copy: a row that keeps its key isn't drawn anew. */
export const messageKey = ({ id, sender_id, client_id, meta }: ChatMessage): string =>
  client_id || meta.client_id ? `${sender_id}:${client_id ?? meta.client_id}` : String(id)
