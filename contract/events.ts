import type { IceServer, LoginApprovalRequest } from "./auth.ts"
import type { Chat } from "./chat.ts"
import type { Sealed, ServerTime } from "./common.ts"
import type { Message, PollState, Reaction } from "./message.ts"
import type { User } from "./user.ts"

/** What the server sends on the socket, by event name. One file of the family that speaks them may add to it. */
export interface SocketEvents {
  "ice:servers": IceServer[]
  "chat:updated": Chat
  "chat:removed": { chat_id: number }
  "message:new": Message
  "message:read": { chat_id: number; user_id: number; message_ids: number[]; read_at: ServerTime }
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
  /** `count`: comments of the post from now on. */
  "comment:new": { chat_id: number; post_id: number; count: number }
  "comment:deleted": { chat_id: number; post_id: number; count: number }
  /** `at` in milliseconds. */
  "live:loc": { chat_id: number; message_id: number; data: Sealed; at: number }
  "live:stop": { chat_id: number; message_id: number; until: ServerTime }
  /** The server takes no more positions for this message. */
  "live:error": { message_id: number }
  "session:terminated": { reason?: string }
  "session:new": { session_id: string; device: string; at: ServerTime }
  "login:pending": LoginApprovalRequest
  "login:decided": { id: string }
  presence: { user_id: number; online: boolean; last_seen_at?: ServerTime | null; seen_hidden?: boolean }
  typing: { chat_id: number; user_id: number; display_name: string; typing: boolean }
  "call:incoming": { from_user: User }
  /** Taken or declined on another device of this account. */
  "call:taken": { from_user_id: number }
  "call:hangup": { from_user: User }
  "gcall:ring": { chat_id: number; chat_name?: string; from_user: User }
  "gcall:ended": { chat_id: number }
  /** `quiet`: no sound, no system notification. `case`: about the order's dispute. */
  "p2p:notice": { text?: string; quiet?: boolean; order_id?: number | null; case?: boolean }
  "vlm:updated": { reason?: string }
  notice: { text?: string }
  /** A reminder that the person set on a message; `where` is the chat's name. */
  reminder: { chat_id?: number; message_id?: number; where?: string }
  "call:request-answered": { request?: { status: string }; from_user?: User }
}

/** What the client sends on the socket. */
export interface ClientEvents {
  "presence:fg": boolean
  delivered: { chat_id: number; id: number }
  "typing:start": { chat_id: number }
  "typing:stop": { chat_id: number }
  /** A new position of a live location, sealed with the chat key. */
  "live:loc": { message_id: number; data: Sealed }
  "live:stop": { message_id: number }
}
