import type { Sealed, ServerTime } from "./common.ts"

/** What the service tells about live locations. */
export interface LocationEvents {
  /** `at` in milliseconds. */
  "live:loc": { chat_id: number; message_id: number; data: Sealed; at: number }
  "live:stop": { chat_id: number; message_id: number; until: ServerTime }
  /** The server takes no more positions for this message. */
  "live:error": { message_id: number }
}

/** What the client tells the service about live locations. */
export interface LocationSignals {
  /** A new position, sealed with the chat key. */
  "live:loc": { message_id: number; data: Sealed }
  /** With the chat alone, its broadcast. */
  "live:stop": { message_id: number } | { chat_id: number }
}
