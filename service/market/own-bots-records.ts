import { createHash, randomBytes } from "node:crypto"
import type { UserRecord } from "../base/accounts.ts"
import { type Service, shared } from "../base/service.ts"

/** What a person's bot has beside its account; of its tokens only the hashes. */
export interface OwnBot {
  /** Of the bot's account. */
  id: number
  owner_id: number
  token_hash: string
  webhook_url: string
  webhook_secret: string
  /** The bot of Telegram that is attached to it: its token works here too. */
  telegram?: { username: string; token_hash: string }
}

/** What the bot has still to collect. */
export interface BotUpdate {
  /** "<bot's id>:<update's number>" */
  id: string
  bot_id: number
  number: number
  message: object
}

export const ownBots = shared(({ state }) => {
  const table = state.table<OwnBot>("own_bots")
  const updates = state.table<BotUpdate>("bot_updates")
  return {
    table,
    updates,
    ofOwner: table.index(({ owner_id }) => owner_id),
    updatesOf: updates.index(({ bot_id }) => bot_id),
  }
})

/** Bots know people by ids that nobody has in Telegram. */
export const ID_OFFSET = 1_000_000_000_000_000

export const hashOfToken = (token: string) => createHash("sha256").update(token).digest("base64url")

/** The bot's only token from now on; nobody can read it again. */
export function newToken(app: Service, bot: OwnBot): string {
  const token = `${ID_OFFSET + bot.id}:${randomBytes(26).toString("base64url")}`
  ownBots(app).table.put(Object.assign(bot, { token_hash: hashOfToken(token) }))
  return token
}

export function createBot(
  app: Service,
  ownerId: number,
  fields: Pick<UserRecord, "username" | "display_name" | "about">,
): { bot: OwnBot; token: string } {
  const { id } = app.accounts.addUser({ ...fields, is_bot: true })
  const bot = { id, owner_id: ownerId, token_hash: "", webhook_url: "", webhook_secret: "" }
  return { bot, token: newToken(app, bot) }
}
