import type { GiveawayRecord } from "@contract/giveaway.ts"
import type { Message } from "@contract/message.ts"
import type { ScheduledMessage } from "@contract/scheduled.ts"
import type { StoreApi } from "zustand/vanilla"
import type { VideoThumb } from "@/core/media/videos.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type {
  ChatMessage,
  ContactPayload,
  LinkPreview,
  LocationPayload,
  MediaKind,
  MessagePayload,
  MoneyPayload,
  PollPayload,
  ReplyQuote,
} from "../shared/message.ts"
import type { NextAccess } from "../shared/next-access.ts"

/** Why the server shows nothing of a chat until somebody acts. */
export type Gate = "ADULT_CONFIRM" | "ADULT_PENDING" | "CHAT_BANNED"

export interface ConversationState {
  /** Oldest first, then what is still on its way. A message that didn't change stays the same object. */
  messages: ChatMessage[]
  /** Until the first page has come or failed. */
  loading: boolean
  /** The newest page failed; what is shown was kept on this device. */
  loadError: boolean
  gate: Gate | null
  /** Older messages may exist. */
  hasMore: boolean
  /** 0 to 1 while a file is on its way; below 0.3 it is being prepared. */
  progress: number | null
  /** What the service sends later, earliest first. */
  scheduled: ScheduledMessage[]
  /** None in bot chats and channels, or while it is not known. */
  chatKey: ChatKey | null
}

export interface SendOptions {
  replyToId?: number
  replyPreview?: ReplyQuote
  /** Where it was begun; 0: in the general part. Missing: it goes where the reader is. */
  topicId?: number
  /** Name of whoever said it in the other chat. */
  forwardFrom?: string
  mentions?: number[]
  mentionAll?: boolean
  silent?: boolean
  preview?: LinkPreview | null
  /** Who may read a channel post. */
  access?: NextAccess | null
  /** Keeps a text from coming twice when it is sent again. */
  sendId?: string
  caption?: string
  /** The server holds the file only until it is downloaded. */
  ephemeral?: boolean
  album?: string
  album_i?: number
  /** A round video message. */
  round?: boolean
  duration_ms?: number
  /** For one view. */
  once?: "image" | "video" | null
  wave?: number[]
}

export interface MediaToSend {
  blob: Blob
  mime: string
  kind: MediaKind
  name: string
  w?: number | null
  h?: number | null
  duration_ms?: number
  thumb?: string | null
}

interface PollDraft {
  q: string
  options: string[]
  multi?: boolean
  /** Only false shows who voted. */
  anon?: boolean
  /** Index of the right answer. */
  quiz?: number | null
  access?: NextAccess | null
  /** Keeps a post from coming twice when it is sent again. */
  sendId?: string
}

interface PollSettings {
  /** Number of options. */
  n: number
  multi?: boolean
  anon?: boolean
  /** Index of the right answer. */
  quiz?: number
}

/** Wire fields of a card, beside its sealed payload. */
export interface CardFields {
  reply_to_id?: number
  forward_from?: string
  live?: { minutes: number }
  poll?: PollSettings
  /** With the same one again it is not sent twice. */
  sendId?: string
}

export interface HistoryWalk {
  /** Messages loaded so far. */
  onProgress?: (loaded: number) => void
  signal?: AbortSignal
}

export type WalkResult = { loaded: number; found: boolean; aborted?: undefined } | { loaded: number; aborted: true }

/** Their failures carry a text to show, but for the code "CANCELLED". None of them ever changes. */
export interface ConversationActions {
  /** False when the newest page could not be had. */
  reload(): Promise<boolean>
  /** Forgets what is loaded: the server now shows other things than before. */
  reloadFromScratch(): Promise<void>
  applyServerMessages(rows: Message[]): void
  loadMore(): Promise<void>
  /** Loads older pages until one of them holds what is looked for. */
  loadOlderUntil(found: (page: ChatMessage[]) => boolean, walk?: HistoryWalk): Promise<WalkResult>
  /** The message to show; `after` is false when nothing lies at or after the date. Null: none, or given up. */
  jumpToDate(date: Date, walk?: HistoryWalk): Promise<{ id: number; after: boolean } | null>

  markSeen(): void
  reportViews(ids: (number | string)[]): void

  react(message: ChatMessage, emoji: string): Promise<void>
  vote(message: ChatMessage, options: number[]): Promise<void>
  closePoll(message: ChatMessage): Promise<void>
  /** For everybody. Each of them may fail by itself. */
  deleteMessages(ids: number[]): Promise<void>[]
  /** For oneself. */
  hideMessages(ids: number[]): Promise<void>[]
  /** For everybody in the chat. */
  pinMessage(message: Message, isPinned: boolean): Promise<void>
  /** Drops what failed to go out. */
  removeLocal(id: number | string): void
  /** The part of a group that is shown, and where new messages go; 0: the general one, null: all. */
  setTopic(id: number | null): void

  sendText(text: string, options?: SendOptions): Promise<void>
  /** With what is known of a video, its copy has its picture and its shape at once. */
  sendFile(file: File, options?: SendOptions & VideoThumb): Promise<void>
  sendBlob(media: MediaToSend & SendOptions): Promise<void>
  /** Bot chats and channels take files as they are. */
  sendBotFile(file: File, caption?: string, options?: SendOptions): Promise<void>
  /** Without `wave` it is made. */
  sendVoice(
    blob: Blob,
    mime: string,
    durationMs: number,
    ephemeral?: boolean,
    replyToId?: number | null,
    wave?: number[],
    topicId?: number,
  ): Promise<void>
  /** The message as the server has it; null while it waits for a connection. What is refused leaves the list again. */
  sendCard(payload: LocationPayload | ContactPayload | PollPayload, fields?: CardFields): Promise<ChatMessage | null>
  sendPoll(poll: PollDraft): Promise<void>
  /** Never fails: the money has moved already. */
  sendPayment(payment: Omit<MoneyPayload, "t" | "note"> & { note?: string }): Promise<void>
  sendGiveaway(giveaway: GiveawayRecord): Promise<void>
  schedPayload(message: ScheduledMessage): MessagePayload
  /** With the same `sendId` again it is not scheduled twice. */
  scheduleText(text: string, date: Date, options?: SendOptions): Promise<ScheduledMessage>
  scheduleFile(file: File, date: Date, options?: SendOptions): Promise<ScheduledMessage>
  cancelScheduled(id: number): Promise<void>
  sendScheduledNow(id: number): Promise<void>
  /** `sendId`: of its words beside the draft, where they lie until they have arrived. */
  editMessage(message: ChatMessage, text: string, sendId?: string): Promise<void>
  /** A new failure is marked on the message. */
  retryMessage(message: ChatMessage): Promise<void>
  /** Stops every file that is being prepared or sent. */
  cancelUploads(): void
}

/** One open chat, without any screen. */
export interface Conversation extends ConversationActions {
  readonly chatId: number
  getState: StoreApi<ConversationState>["getState"]
  subscribe: StoreApi<ConversationState>["subscribe"]
  getInitialState: StoreApi<ConversationState>["getInitialState"]
  start(): void
  /** Ends every timer, listener and request that only the screen needs. What is being sent goes on. */
  stop(): void
}
