import type { Chat } from "@contract/chat.ts"

/** "voice" joins a group's voice room without ringing anybody. */
export type StartCall = (chat: Chat, type: "audio" | "video" | "voice") => void

/** The call that runs in a group, as the server tells it. */
export interface GroupRoom {
  voice?: boolean
  call_type?: "audio" | "video"
  participants?: unknown[]
  /** Raised hands. */
  hands?: unknown[]
}

/** What the chat reads of the group call engine. */
export interface GroupCallView {
  /** By chat id. */
  rooms?: Record<string, GroupRoom | undefined>
  /** The call that this person is in. */
  call?: { chat_id: number } | null
}
