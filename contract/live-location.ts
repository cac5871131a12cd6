import type { Sealed, ServerTime } from "./common.ts"

/** What the service tells about live locations. */
export interface LiveEvents {
  /** `at` in milliseconds. */
  "live:loc": { chat_id: number; message_id: number; data: Sealed; at: number }
  "live:stop": { chat_id: number; message_id: number; until: ServerTime }
  /** The server takes no more positions for this message. */
  "live:error": { message_id: number }
}
