/*
 * Answers calls to /bot<token>/<method> for the bots that people own, in the form that Telegram's
 * bot libraries understand. A listener turns what is written to such a bot into a stored update,
 * getupdates hands the updates out, and sendmessage posts the bot's answer into the chat. The
 * waiting map joins the two sides: a getupdates call with nothing to return leaves a wake function
 * there, and the listener calls it. Every request goes through ask, which finds the bot by its
 * token's hash, runs the method and turns a Refusal into a JSON error.
 */
import type { UserRecord } from "../base/accounts.ts"
import { timeMs } from "../base/clock.ts"
import type { OpenCall } from "../base/http.ts"
import type { Service } from "../base/service.ts"
import { botListeners } from "../chats/bots.ts"
import { postMessage } from "../chats/chat-ops.ts"
import { chatStore } from "../chats/chat-store.ts"
import { isBlockedBetween } from "../people/blocks.ts"
import { hashOfToken, ID_OFFSET, type OwnBot, ownBots } from "./own-bots-records.ts"

const LONGEST_WAIT_S = 50
const LONGEST_TEXT = 4096
const MOST_UPDATES = 100
/** Left out silently, the message would arrive with bare marks and without its buttons. */
const UNSUPPORTED = ["parse_mode", "entities", "reply_markup"]

/** What the bots' libraries are told: the number of the fault goes out as the status too. */
class Refusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

const unixTime = (at: string) => timeMs(at) / 1000
/**
 * Ids go out with ID_OFFSET added and sendmessage takes it off again: user 7 is 1000000000000007
 * to a bot.
 */
const faceOf = ({ id, is_bot = false, display_name, username }: UserRecord) => ({
  id: ID_OFFSET + id,
  is_bot,
  first_name: display_name,
  username,
})
const privateChat = ({ id, display_name, username }: UserRecord) => ({
  id: ID_OFFSET + id,
  type: "private",
  first_name: display_name,
  username,
})

/** What the bots of the people ask: where they are, what was written to them, and to answer it. */
export function botApi(app: Service) {
  const { http, clock, accounts, state } = app
  const { table, updates, updatesOf } = ownBots(app)
  const store = chatStore(app)
  /** Bots that wait for something to be written. */
  const waiting = new Map<number, Set<() => void>>()

  botListeners(app).push(({ bot, chat, text, message }) => {
    if (!table.get(bot.id)) return false
    // The bot is told apart by object identity, not by id, so this relies on accounts.users
    // holding the same object that the listener is given.
    const person = store
      .membersOf(chat.id)
      .map(({ user_id }) => accounts.users.get(user_id))
      .find((user) => user && user !== bot)
    if (!person) return true
    // One counter serves the updates of all bots, so the numbers of a single bot may have gaps.
    const number = state.nextId("bot_updates")
    // Only a command at the very start counts: "/start shop" gives "/start" and an entity of
    // length 6, "see /start" gives none.
    const [command] = /^\/\w+/.exec(text) ?? []
    updates.put({
      id: `${bot.id}:${number}`,
      bot_id: bot.id,
      number,
      message: {
        message_id: message?.id ?? number,
        from: faceOf(person),
        chat: privateChat(person),
        date: unixTime(message?.created_at ?? clock.stamp()),
        ...(text && { text }),
        ...(command && { entities: [{ type: "bot_command", offset: 0, length: command.length }] }),
      },
    })
    // The update is stored before this, so a woken call finds it. Each wake deletes itself from
    // the set during the loop, which a Set allows.
    for (const wake of waiting.get(bot.id) ?? []) wake()
    return true
  })

  const somethingWritten = (botId: number, seconds: number) =>
    new Promise<void>((resolve) => {
      const all = waiting.get(botId) ?? new Set()
      waiting.set(botId, all)
      // Whichever comes first, the timer or a message, runs this; calling off the timer and
      // leaving the set keeps the other from running it again.
      const wake = () => {
        callOff()
        all.delete(wake)
        resolve()
      }
      // wake uses callOff, so the timer must not fire before this assignment is done.
      const callOff = clock.after(seconds * 1000, wake)
      all.add(wake)
    })

  type Method = (bot: OwnBot, fields: Record<string, unknown>) => unknown
  const methods: Record<string, Method> = {
    getme: ({ id }) => ({
      ...faceOf(accounts.users.get(id)!),
      can_join_groups: false,
      can_read_all_group_messages: false,
      supports_inline_queries: false,
    }),
    deletewebhook(bot, { drop_pending_updates }) {
      table.put(Object.assign(bot, { webhook_url: "", webhook_secret: "" }))
      // Takes the JSON value true as well as a form's "True".
      if (/^true$/i.test(String(drop_pending_updates))) for (const { id } of updatesOf(bot.id)) updates.remove(id)
      return true
    },
    async getupdates(bot, { offset, limit, timeout }) {
      if (bot.webhook_url) throw new Refusal(409, "Conflict: can't use getUpdates method while webhook is active")
      // Asking for the next ones confirms those before them.
      for (const { id, number } of updatesOf(bot.id)) if (number < Number(offset ?? 0)) updates.remove(id)
      // A missing or unreadable timeout means no wait, and 120 is cut to 50.
      const seconds = Math.min(Number(timeout) || 0, LONGEST_WAIT_S)
      if (seconds > 0 && updatesOf(bot.id).length === 0) await somethingWritten(bot.id, seconds)
      // A missing, zero or unreadable limit becomes 100, -5 is raised to 1 and 500 is cut to 100.
      const most = Math.min(Math.max(Math.trunc(Number(limit)) || MOST_UPDATES, 1), MOST_UPDATES)
      // Read anew, since the wait may have brought something. Handing updates out doesn't remove
      // them: they come again until a higher offset confirms them.
      const next = updatesOf(bot.id).slice(0, most)
      return next.map(({ number, message }) => ({ update_id: number, message }))
    },
    sendmessage({ id }, { chat_id, text, ...more }) {
      const unsupported = UNSUPPORTED.find((field) => more[field])
      if (unsupported) throw new Refusal(400, `Bad Request: ${unsupported} is not supported by this server`)
      const person = accounts.users.get(Number(chat_id) - ID_OFFSET)
      const chat = person && store.between(id, person.id)
      if (!person || !chat) throw new Refusal(400, "Bad Request: chat not found")
      if (isBlockedBetween(app, person.id, id)) throw new Refusal(403, "Forbidden: bot was blocked by the user")
      const content = typeof text === "string" ? text.trim() : ""
      if (!content) throw new Refusal(400, "Bad Request: message text is empty")
      if (content.length > LONGEST_TEXT) throw new Refusal(400, "Bad Request: message is too long")
      const message = postMessage(app, chat, id, { type: "text", content })
      const date = unixTime(message.created_at)
      const from = faceOf(accounts.users.get(id)!)
      return { message_id: message.id, from, chat: privateChat(person), date, text: content }
    },
  }

  const ask = async ({ params, query, body, form }: OpenCall): Promise<Response> => {
    const hash = hashOfToken(params.bot!.slice("bot".length))
    // Matches the bot's own token or that of the attached Telegram bot. It is a function because
    // ask looks a second time after the method has run.
    const findBot = () => table.find((own) => own.token_hash === hash || own.telegram?.token_hash === hash)
    const bot = findBot()
    const name = params.method!.toLowerCase()
    try {
      if (!bot) throw new Refusal(401, "Unauthorized")
      // Inherited names such as "constructor" would otherwise pass for methods.
      if (!Object.hasOwn(methods, name)) throw new Refusal(404, "Not Found: method not found")
      // Where a field comes more than once, the form wins over the body and the body over the
      // query.
      const result = await methods[name]!(bot, { ...query, ...body, ...Object.fromEntries(form ?? []) })
      // It may have waited: a token that was taken back meanwhile must open nothing.
      if (findBot()?.id !== bot.id) throw new Refusal(401, "Unauthorized")
      return Response.json({ ok: true, result })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      const { code, message } = error
      return Response.json({ ok: false, error_code: code, description: message }, { status: code })
    }
  }
  const PATH = "/:bot{bot[0-9]+:[A-Za-z0-9_-]+}/:method{[A-Za-z]+}"
  http.open.get(PATH, ask)
  http.open.post(PATH, ask)
}
