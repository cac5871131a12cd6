import type { Chat } from "./chat.ts"

/** A bot as its owner sees it. */
export interface BotRecord {
  id: number
  name: string
  /** Without "@". */
  username: string
  /** Server path of the picture. */
  avatar: string | null
  about: string
  /** Where its messages are sent; empty when it collects them itself. */
  webhook_url: string
  /** A bot of Telegram is attached to it. */
  tg_linked: boolean
  tg_username?: string | null
  stats: { chats: number; pending_updates: number }
  /** Suspended by the service's staff. */
  stopped: { reason?: string } | null
  /** The service's staff has taken the token back. */
  token_revoked: boolean
}

/** GET "/api/bots" */
export interface BotPlatformInfo {
  bots: BotRecord[]
  /** The bot that makes bots. */
  botfather?: { id: number; username: string; name: string }
  /** Bots of Telegram can be attached. */
  tg_mirror: boolean
  https: boolean
  /** A method's name can follow at once; "<token>" stands where the token goes. */
  api_base: string
  /** Where the people's ids begin of which bots are told. */
  id_offset: number
  my_id: number
}

/** The other routes of one bot. */
export interface BotReply {
  bot: BotRecord
}

/** POST "/api/bots" */
export interface BotCreatedReply extends BotReply {
  token: string
}

/** POST "/api/bots/<id>/rotate-token" */
export interface BotTokenReply {
  token: string
}

/** POST "/api/bots/import-telegram" and "/api/bots/<id>/telegram" */
export interface TelegramLinkResult extends BotReply {
  telegram: {
    username: string
    /** `commands`: how many. */
    imported: { avatar: boolean; description: boolean; commands: number; menu_button: boolean }
    /** Telegram sends its messages through this service now. */
    webhook_set: boolean
    /** Why it doesn't. */
    note?: string
  }
  /** The bot was attached before: only the link is new. */
  existing: boolean
  my_id: number
}

/** POST "/api/support/payments" */
export interface PaymentsSupportReply {
  chat: Chat
}
