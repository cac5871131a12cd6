import type { ServerTime } from "./common.ts"

/** As one reader gets it. Sums are in whole units of the currency. */
export interface GiveawayRecord {
  id: number
  /** "open", "done": everything was taken; anything else: ended. */
  status: string
  expires_at: ServerTime
  total: number
  count: number
  mode: "random" | "equal"
  note?: string | null
  /** How many shares were taken. */
  claimed: number
  creator_id: number
  /** The reader's share, once taken. */
  my_amount?: number | null
  claims?: { display_name?: string; username?: string }[]
}

/** POST "/api/vlm/giveaways" */
export interface GiveawayRequest {
  chat_id: number
  total: number
  /** How many people share it. */
  count: number
  mode: GiveawayRecord["mode"]
  note?: string
}

/** The answer to that, GET "/api/vlm/giveaways/<id>", POST "/api/vlm/giveaways/<id>/claim" */
export interface GiveawayReply {
  giveaway: GiveawayRecord
}
