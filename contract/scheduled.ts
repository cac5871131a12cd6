import type { Sealed } from "./common.ts"

/** A message that the service keeps, sealed, until its time comes. */
export interface ScheduledMessage {
  id: number
  chat_id: number
  /** ISO form. */
  send_at: string
  content: Sealed
  key_version?: number
  /** Its time came, and it could not go out: why, as a text for the person. */
  failed?: string
}

/** GET "/api/chats/<id>/scheduled" */
export interface ScheduledListReply {
  scheduled: ScheduledMessage[]
}

/** POST "/api/chats/<id>/scheduled" */
export interface ScheduledReply {
  scheduled: ScheduledMessage
}

export interface ScheduledEvents {
  /** `failed`: its time came, and it could not go out; `reason` is a text for the person. */
  "scheduled:changed": { chat_id: number; failed?: boolean; reason?: string }
}
