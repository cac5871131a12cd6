/*
 * Serves the routes by which people make, change and remove their bots, attach a Telegram bot to
 * one, and ask about payments. A bot is kept in two places under one id: its account in
 * accounts.users and the rest in the own_bots table. Routes for a single bot get it through open,
 * which gives it to its owner alone; changes of name, text or picture go through changeFace, and
 * recordOf joins both halves for the reply. The owner's delete and the check made every second
 * both end in removeBot, which clears away both halves.
 */
import type {
  BotCreatedReply,
  BotPlatformInfo,
  BotRecord,
  BotReply,
  BotTokenReply,
  PaymentsSupportReply,
  TelegramLinkResult,
} from "../../contract/own-bots.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import { photoLimit, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { serviceBot, tellPerson } from "../chats/bots.ts"
import { announceChat, removeChat } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { chatFor } from "../chats/chat-views.ts"
import { botNameFor } from "./own-bots-names.ts"
import { createBot, hashOfToken, ID_OFFSET, newToken, type OwnBot, ownBots } from "./own-bots-records.ts"

/**
 * Digits only, so that open can turn the id into a number.
 */
const ONE = "/api/bots/:id{[0-9]+}"

/** Telegram can't be asked from here: this token is the only one that it would know. */
const TELEGRAM_TOKEN = "110000001:VELLOMIRK-TEST-TOKEN-OF-ROMASHKA-SHOP"
const TELEGRAM_BOT = { username: "romashka_shop_bot", display_name: "Ромашка", about: "Цветы с доставкой за час" }

export function ownBotRoutes(app: Service) {
  const { http, accounts, clock, state } = app
  const { table, updates, ofOwner, updatesOf } = ownBots(app)
  const store = chatStore(app)

  const recordOf = (bot: OwnBot): BotRecord => {
    // Relies on the account being there as long as the record is; removeBot takes both away in one
    // go.
    const { display_name, username, avatar, about } = accounts.users.get(bot.id)!
    return {
      id: bot.id,
      name: display_name,
      username,
      avatar,
      about,
      webhook_url: bot.webhook_url,
      tg_linked: bot.telegram !== undefined,
      tg_username: bot.telegram?.username ?? null,
      stats: { chats: store.membershipsOf(bot.id).length, pending_updates: updatesOf(bot.id).length },
      stopped: null,
      token_revoked: false,
    }
  }
  const open = ({ user, params }: Call): OwnBot => {
    const bot = table.get(Number(params.id))
    // A missing bot has no owner_id to match, so it gets the same answer as somebody else's.
    if (bot?.owner_id !== user.id) throw notFound("Такого бота нет")
    return bot
  }
  /** People see the change through their chats with the bot. */
  const changeFace = (bot: OwnBot, next: Partial<UserRecord>): BotReply => {
    accounts.users.put(Object.assign(accounts.users.get(bot.id)!, next))
    for (const { chat_id } of store.membershipsOf(bot.id)) announceChat(app, store.chats.get(chat_id)!)
    return { bot: recordOf(bot) }
  }

  // my_id is the id that bots see for this person, 1000000000000007 for user 7. In api_base
  // "<token>" stays as literal text.
  http.get("/api/bots", ({ user, origin }): BotPlatformInfo => {
    const { id, username, display_name: name } = serviceBot(app, "botfather")
    return {
      bots: ofOwner(user.id).map(recordOf),
      botfather: { id, username, name },
      tg_mirror: true,
      https: origin.startsWith("https:"),
      api_base: `${origin}/bot<token>/`,
      id_offset: ID_OFFSET,
      my_id: ID_OFFSET + user.id,
    }
  })

  http.post(
    "/api/bots",
    ({ user, body }): BotCreatedReply => {
      const display_name = textOf(body.name, "имя", 64)
      const about = textOf(body.about, "описание", 500, false)
      const { bot, token } = createBot(app, user.id, { username: botNameFor(app, body.username), display_name, about })
      return { bot: recordOf(bot), token }
    },
    { hasEnded: ({ bot }: BotCreatedReply) => !table.get(bot.id) },
  )

  http.patch(ONE, (call): BotReply => {
    const { body } = call
    const bot = open(call)
    // Holds only the fields that were sent; the others stay as they are. All checks below come
    // before the first put, so a refused field leaves the whole bot unchanged.
    const next: Partial<UserRecord> = {}
    if (body.name !== undefined) next.display_name = textOf(body.name, "имя", 64)
    if (body.about !== undefined) next.about = textOf(body.about, "описание", 500, false)
    if (body.webhook_url !== undefined) {
      const webhook_url = textOf(body.webhook_url, "Webhook URL", 2000, false)
      // An empty address passes: it turns the webhook off, and getupdates works again.
      if (webhook_url && !/^https:\/\/\S+$/i.test(webhook_url)) throw badInput("Webhook URL начинается с https://")
      const secret = textOf(body.webhook_secret, "секрет", 256, false)
      if (secret && !/^[\w-]+$/.test(secret)) throw badInput("Секрет: латиница, цифры, _ и -")
      // Without an address the secret is emptied too. A new address sent without a secret keeps
      // the one that the bot had.
      table.put(Object.assign(bot, { webhook_url, webhook_secret: webhook_url && (secret || bot.webhook_secret) }))
    }
    return changeFace(bot, next)
  })

  http.post(
    `${ONE}/avatar`,
    async (call): Promise<BotReply> => {
      const bytes = await readPhoto(call.form?.get("avatar"))
      // Looked up after the photo has been read: the bot may have been removed during that wait.
      const bot = open(call)
      dropFile(state, accounts.users.get(bot.id)!.avatar)
      return changeFace(bot, { avatar: fileUrl(keepFile(state, bytes)) })
    },
    { limit: photoLimit() },
  )
  http.delete(`${ONE}/avatar`, (call): BotReply => {
    const bot = open(call)
    dropFile(state, accounts.users.get(bot.id)!.avatar)
    return changeFace(bot, { avatar: null })
  })

  // open runs first, so only the owner gets this far. The hash is replaced, which ends the old
  // token at once; the token of an attached Telegram bot goes on working.
  http.post(`${ONE}/rotate-token`, (call): BotTokenReply => ({ token: newToken(app, open(call)) }))

  const removeBot = (bot: OwnBot) => {
    // Fetched first, because the picture and the account itself are still needed after the record
    // is gone.
    const user = accounts.users.get(bot.id)!
    for (const { chat_id } of store.membershipsOf(bot.id)) removeChat(app, store.chats.get(chat_id)!)
    for (const { id } of updatesOf(bot.id)) updates.remove(id)
    dropFile(state, user.avatar)
    table.remove(bot.id)
    accounts.removeUser(user)
  }
  http.delete(ONE, (call) => removeBot(open(call)))
  // Without its owner nobody could stop it, or take its token back.
  clock.everySecond(() => table.filter(({ owner_id }) => !accounts.users.get(owner_id)).forEach(removeBot))

  // At most one bot has an attachment: a single token is accepted, and both routes that lead to
  // link look here first.
  const attached = () => table.find(({ telegram }) => telegram !== undefined)
  const checkToken = (value: unknown, userId: number): string => {
    const token = String(value ?? "").trim()
    if (token !== TELEGRAM_TOKEN) throw badInput("Telegram не знает такого токена")
    // With nothing attached, the asker stands in for the owner and the check passes. If user 3 has
    // the attachment and user 5 asks, the answer is 409.
    if ((attached()?.owner_id ?? userId) !== userId) {
      throw new Failure(409, "Этот бот уже подключён к другому аккаунту Vellomirk", "TAKEN")
    }
    // Only the hash goes further, so the token itself is never stored.
    return hashOfToken(token)
  }
  const link = ({ user, origin }: Call, bot: OwnBot, token_hash: string, existing: boolean): TelegramLinkResult => {
    const { username } = TELEGRAM_BOT
    const webhook_set = origin.startsWith("https:")
    table.put(Object.assign(bot, { telegram: { username, token_hash } }))
    return {
      bot: recordOf(bot),
      telegram: {
        username,
        webhook_set,
        note: webhook_set ? undefined : "сервер доступен не по https",
        imported: { avatar: false, description: true, commands: 0, menu_button: false },
      },
      existing,
      my_id: ID_OFFSET + user.id,
    }
  }

  http.post("/api/bots/import-telegram", (call): TelegramLinkResult => {
    const hash = checkToken(call.body.token, call.user.id)
    // If there is one, it belongs to the asker, since checkToken has refused everybody else. It is
    // linked again, and no second bot is made.
    const known = attached()
    if (known) return link(call, known, hash, true)
    const isTaken = accounts.byUsername(TELEGRAM_BOT.username) !== undefined
    // If the name is taken, a counter makes another: with 3 it is "romashka3_bot".
    const username = isTaken ? `romashka${state.nextId("romashka_bots")}_bot` : TELEGRAM_BOT.username
    return link(call, createBot(app, call.user.id, { ...TELEGRAM_BOT, username }).bot, hash, false)
  })
  http.post(`${ONE}/telegram`, (call): TelegramLinkResult => {
    const bot = open(call)
    const hash = checkToken(call.body.token, call.user.id)
    const known = attached()
    // checkToken has already dealt with other owners, so the two bots here belong to the same
    // person.
    if (known && known !== bot) throw new Failure(409, "Этот бот Telegram привязан к другому вашему боту", "TAKEN")
    return link(call, bot, hash, known === bot)
  })
  http.delete(`${ONE}/telegram`, (call): BotReply => {
    const bot = open(call)
    // The Telegram token's hash goes with this, so that token stops opening the bot; the bot's own
    // token stays valid.
    table.put(Object.assign(bot, { telegram: undefined }))
    return { bot: recordOf(bot) }
  })

  http.post("/api/support/payments", ({ user, body }): PaymentsSupportReply => {
    // The name is only quoted in the text, cut to 32 characters, and no bot is looked up by it.
    // Without a string it is left out.
    const name = typeof body.bot === "string" ? ` для @${body.bot.slice(0, 32)}` : ""
    const text = `Подключим приём платежей${name}. Напишите, какая у вас касса или процессинг.`
    const { chat_id } = tellPerson(app, user.id, text)
    return { chat: chatFor(app, store.member(chat_id, user.id)!) }
  })
}
