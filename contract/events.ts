import type { IceServer, SessionEvents } from "./auth.ts"
import type { BoardEvents } from "./board.ts"
import type { BotEvents } from "./bots.ts"
import type { BroadcastEvents, BroadcastSignals, LiveInfo } from "./broadcasts.ts"
import type { CallCheck, CallEvents, CallSignals } from "./calls.ts"
import type { CasinoEvents, CasinoSignals, FeedEntry } from "./casino.ts"
import type { CommentEvents } from "./channels.ts"
import type { ChatEvents, ChatSignals } from "./chat.ts"
import type { DatingEvents } from "./dating.ts"
import type { DealEvents } from "./deals.ts"
import type { FolderEvents } from "./folders.ts"
import type { GroupCallEvents, GroupCallSignals, RoomAnswer } from "./group-calls.ts"
import type { LocationEvents, LocationSignals } from "./live-location.ts"
import type { MessageEvents, MessageSignals } from "./message.ts"
import type { ModerationEvents, ModerationSignals } from "./moderation.ts"
import type { P2PEvents } from "./p2p.ts"
import type { ScheduledEvents } from "./scheduled.ts"
import type { StoryEvents } from "./stories.ts"
import type { TopicEvents } from "./topics.ts"

/** What the service sends on the socket, by event name. Each family declares its own in its file. */
export interface SocketEvents
  extends BoardEvents,
    BotEvents,
    BroadcastEvents,
    ChatEvents,
    CommentEvents,
    DatingEvents,
    DealEvents,
    FolderEvents,
    GroupCallEvents,
    MessageEvents,
    LocationEvents,
    ModerationEvents,
    SessionEvents,
    StoryEvents,
    TopicEvents,
    CallEvents,
    CasinoEvents,
    P2PEvents,
    ScheduledEvents {
  "vlm:updated": { reason?: string; balances?: { VLM?: number } }
  notice: { text?: string }
}

/** What the client sends on the socket, declared in the same way. */
export interface ClientEvents
  extends BroadcastSignals,
    CallSignals,
    CasinoSignals,
    ChatSignals,
    GroupCallSignals,
    LocationSignals,
    MessageSignals,
    ModerationSignals {
  "ice:get": null
}

/** What the service acknowledges such an event with, where the client waits for it. */
export interface Acknowledgements {
  "adultcam:start": { viewers?: number; error?: string }
  "call:add": RoomAnswer
  "call:check": CallCheck
  "casino:join": { feed?: FeedEntry[] }
  "gcall:invite": { ok?: boolean; error?: string }
  "gcall:link": RoomAnswer
  "gcall:mod": { ok?: boolean; error?: string }
  "ice:get": { ice_servers: IceServer[] }
  "live:join": LiveInfo | { error: string }
  "live:resume": { ok?: boolean }
  "live:start": { error?: string }
  "live:stop": { error?: string }
}
