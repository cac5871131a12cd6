import type { Priced } from "./common.ts"

/** GET "/api/bots/peer/<the bot's user id>" */
export interface BotProfile {
  menu_button?: { type: string; text?: string; web_app?: { url: string } } | null
  commands?: { command: string; description: string }[]
}

/** POST "/api/bots/callback" */
export interface BotCallback extends Priced {
  chat_id: number
  message_id: number
  data: string
}

export interface BotCallbackReply {
  /** The sum was taken from the balance. */
  paid?: boolean
}

/** POST "/api/bots/webapp/init" */
export interface WebAppInitReply {
  /** Signs the person in to the bot's page. */
  init_data: string
}

export interface BotEvents {
  "bot:updated": { user_id: number }
  /** What a bot answers to a callback. */
  "bot:toast": { text: string; alert?: boolean; url?: string }
}
