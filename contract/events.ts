import type { SessionEvents } from "./auth.ts"
import type { BotEvents } from "./bots.ts"
import type { BroadcastEvents } from "./broadcasts.ts"
import type { CallEvents } from "./calls.ts"
import type { CommentEvents } from "./channels.ts"
import type { ChatEvents } from "./chat.ts"
import type { Sealed } from "./common.ts"
import type { FolderEvents } from "./folders.ts"
import type { GroupCallEvents } from "./group-calls.ts"
import type { LiveEvents } from "./live-location.ts"
import type { MessageEvents } from "./message.ts"
import type { ModerationEvents } from "./moderation.ts"
import type { P2pEvents } from "./p2p.ts"
import type { ScheduledEvents } from "./scheduled.ts"
import type { StoryEvents } from "./stories.ts"
import type { TopicEvents } from "./topics.ts"

/** What the service sends on the socket, by event name. Each family declares its own in its file. */
export interface SocketEvents
  extends BotEvents,
    BroadcastEvents,
    ChatEvents,
    CommentEvents,
    FolderEvents,
    GroupCallEvents,
    MessageEvents,
    LiveEvents,
    ModerationEvents,
    SessionEvents,
    StoryEvents,
    TopicEvents,
    CallEvents,
    P2pEvents,
    ScheduledEvents {
  "vlm:updated": { reason?: string }
  notice: { text?: string }
}

/** What the client sends on the socket. */
export interface ClientEvents {
  "presence:fg": boolean
  delivered: { chat_id: number; id: number }
  "typing:start": { chat_id: number }
  "typing:stop": { chat_id: number }
  /** A new position of a live location, sealed with the chat key. */
  "live:loc": { message_id: number; data: Sealed }
  /** A live location; with the chat alone, its broadcast. */
  "live:stop": { message_id: number } | { chat_id: number }
}
