import type { IceServer } from "./auth.ts"
import type { Chat } from "./chat.ts"
import type { ServerTime } from "./common.ts"
import type { Message } from "./message.ts"

/** What the server sends on the socket, by event name. One file of the family that speaks them may add to it. */
export interface SocketEvents {
  "ice:servers": IceServer[]
  "chat:updated": Chat
  "chat:removed": { chat_id: number }
  "message:new": Message
  "message:read": { chat_id: number; user_id: number; message_ids: number[]; read_at: ServerTime }
  "message:delivered": { chat_id: number; up_to: number }
  "session:terminated": { reason?: string }
  "session:new": { session_id: string; device: string; at: ServerTime }
  presence: { user_id: number; online: boolean; last_seen_at?: ServerTime | null; seen_hidden?: boolean }
  typing: { chat_id: number; user_id: number; display_name: string; typing: boolean }
  "vlm:updated": { reason?: string }
}
