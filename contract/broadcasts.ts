import type { User } from "./user.ts"

/** What travels as bytes. */
export type Bytes = ArrayBuffer | Uint8Array

export type LiveKind = "video" | "audio"

/** Answer to "live:join" */
export interface LiveInfo {
  kind: LiveKind
  /** May be empty. */
  title: string
  /** Milliseconds. */
  started_at: number
  /** The service's time: the device's clock may be wrong. */
  now?: number
  host: User
  viewers: number
  /** The host is in a private. */
  private: boolean
}

/** One slice of the stream. */
export interface LiveData {
  data: Bytes
  /** A header to put before the data. */
  init?: Bytes
  /** The data begins a new run. */
  fresh?: true
  /** The type of the new run, with `init` or `fresh`. */
  mime?: string
}

export interface LiveComment {
  chat_id: number
  user: User
  text: string
  at: number
}

export interface LiveTip {
  chat_id: number
  user: User
  /** Whole units of the currency, as all sums here. */
  amount: number
  text?: string
  at: number
  /** All tips of this broadcast. */
  total: number
  /** Best first. */
  top?: { user: User; amount: number }[]
}

/** A paid talk between the host and one viewer. Times are in milliseconds. */
export interface LivePrivate {
  id: number
  chat_id: number
  status: "pending" | "active" | "ended"
  /** The service's time in this answer. */
  now?: number
  /** A minute's. */
  price: number
  /** Until then the host may answer a pending one. */
  answer_until?: number
  /** When the current paid minute began. */
  minute_at?: number
  /** How long it had lasted by then. */
  seconds: number
  /** What the host has earned. */
  earned: number
  /** What the viewer has paid. */
  paid: number
  viewer: User
}

/** GET "/api/channels/<id>/private": the caller's own. */
export interface LivePrivateReply {
  private: LivePrivate | null
}

/** Whether a broadcast runs in the chat. */
export interface LiveState {
  chat_id: number
  live: boolean
  title?: string
  viewers?: number
  host?: User
}

export interface BroadcastEvents {
  "live:state": LiveState
  "live:viewers": { chat_id: number; viewers: number }
  "live:data": LiveData & { chat_id: number }
  "live:ended": { chat_id: number }
  "live:comment": LiveComment
  "live:react": { chat_id: number; emoji: string }
  "live:tip": LiveTip
  "live:private": { action: string; reason?: string; private: LivePrivate }
  "live:private-state": { chat_id: number; on: boolean }
  "live:pcam": { chat_id: number; on: boolean }
  "live:pdata": { chat_id: number; data: Bytes; first?: true; mime?: string }
}

/** What the client tells the service as a host or a viewer. A host ends with "live:stop", as a live location does. */
export interface BroadcastSignals {
  /** "live:state" comes back. */
  "live:peek": { chat_id: number }
  "live:start": { chat_id: number; kind: LiveKind; title: string; mime: string }
  "live:resume": { chat_id: number }
  "live:chunk": { chat_id: number; data: Bytes }
  "live:join": { chat_id: number }
  "live:leave": { chat_id: number }
  "live:comment": { chat_id: number; text: string }
  "live:react": { chat_id: number; emoji: string }
  "live:pcam": { chat_id: number; on: boolean }
  "live:pchunk": { chat_id: number; data: Bytes; first?: true; mime?: string }
}
