import type { IceServer } from "./auth.ts"
import type { User } from "./user.ts"

/** What the service tells about calls. */
export interface CallEvents {
  "ice:servers": IceServer[]
  "call:incoming": { from_user: User }
  /** Taken or declined on another device of this account. */
  "call:taken": { from_user_id: number }
  "call:hangup": { from_user: User }
  "call:request-answered": { request?: { status: string }; from_user?: User }
  "gcall:ring": { chat_id: number; chat_name?: string; from_user: User }
  "gcall:ended": { chat_id: number }
}
