import type { CallKind, Candidate, Description } from "./calls.ts"
import type { User } from "./user.ts"

/** The call of one chat, or one without a chat of its own: then the id is below zero. */
export interface GroupRoom {
  chat_id: number
  /** Everybody inside. */
  participants: User[]
  /** Called and not there yet. */
  ringing?: User[]
  /** Raised hands of a voice room, the first one first. */
  hands?: number[]
  /** Nobody is rung; people come and go. */
  voice?: boolean
  call_type?: CallKind
  /** The title of a call without a chat. */
  title?: string
  /** Made from a call link. */
  link?: boolean
  /** The media go through a server, not from each to each. */
  sfu?: boolean
}

/** What two people in a call tell each other to connect. */
export interface GroupSignal {
  /** Names the connection of the sender that it belongs to. */
  session?: string
  /** With an answer: the session of the offer that it belongs to. */
  for?: string
  sdp?: Description
  candidate?: Candidate
  /** "Make me an offer." */
  hello?: true
  /** "Connect us anew." */
  restart?: true
  /** With `restart`: "I have new tracks, and need no more than an offer." */
  tracks?: true
  media?: { screen: boolean }
}

export interface GroupCallEvents {
  "gcall:ring": GroupRoom & {
    chat_name?: string | null
    adhoc?: boolean
    from_user: User
    call_id?: number
  }
  "gcall:declined": { chat_id: number; user?: User; reason?: "busy" | "timeout" | "declined" }
  "gcall:state": GroupRoom
  /** `moved`: this person goes on with the call on another device. */
  "gcall:ended": { chat_id: number; moved?: boolean; reason?: "alone" }
  "gcall:error": { chat_id?: number; error?: string }
  /** `peers`: whom to connect to. */
  "gcall:joined": GroupRoom & { peers: number[]; relay_with?: number[] }
  "gcall:rejoined": GroupRoom & { peers: number[] }
  "gcall:rejoin-failed": { chat_id: number }
  "gcall:peer-joined": { chat_id: number; user: User; relay?: boolean }
  "gcall:peer-left": { chat_id: number; user_id: number }
  "gcall:muted": { chat_id: number; by?: User }
  "gcall:signal": { chat_id: number; from_user_id: number; data: GroupSignal }
}

/** What the client tells the service in a call of several people. */
export interface GroupCallSignals {
  /** Enters the call, or begins it. `sfu`: this client can take part in a large one. */
  "gcall:start": { chat_id: number; call_type: CallKind; sfu: true; voice?: true }
  "gcall:leave": { chat_id: number }
  "gcall:decline": { chat_id: number; busy?: true }
  "gcall:state": { chat_id: number }
  "gcall:rejoin": { chat_id: number }
  "gcall:signal": { chat_id: number; to_user_id: number; data: GroupSignal }
  "gcall:hand": { chat_id: number; up: boolean }
  "gcall:mod": { chat_id: number; user_id: number; action: "lower" | "mute" }
  "gcall:invite": { chat_id: number; user_id: number }
  "gcall:link": { token: string }
  /** Makes a group call of the one with `peer_id`. */
  "call:add": { peer_id: number; user_id: number }
}

/** Acknowledges "gcall:link" and "call:add": the call to enter. */
export interface RoomAnswer {
  ok?: boolean
  chat_id?: number
  title?: string
  call_type?: CallKind
  error?: string
}

/** GET "/api/gcall/<chat>/sfu" */
export interface SfuTicket {
  /** Path of the socket, on the service's own origin. */
  path: string
  token: string
}
