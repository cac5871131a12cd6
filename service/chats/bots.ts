/*
 * Plays the service's own bots and the calls behind their buttons and web apps. `bots` adds the
 * scripted accounts and registers the routes; `botHears` picks an answer to what a person writes
 * and posts it after a short delay. Listeners registered elsewhere are asked first and can take a
 * message over, so that the script stays silent. Other parts of the service reach a person through
 * `tellPerson`, which writes as the support bot.
 */
import { createHmac, randomBytes } from "node:crypto"
import type { BotCallbackReply, BotProfile, WebAppInitReply } from "../../contract/bots.ts"
import type { ReplyKeyboard } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { checkPrice, MILLION, take } from "../people/balances.ts"
import { openMessage, postMessage } from "./chat-ops.ts"
import type { ChatRecord, Draft, MessageRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { botChat } from "./new-chats.ts"

/** With it the callback data of a payment begins. */
const PAYMENT = "__pay_vlm__:"

interface Script {
  username: string
  name: string
  about: string
  greeting: string
  /** The answer to a text that begins like the key. */
  answers: Record<string, string | Omit<Draft, "type">>
  /**
   * Sent when no key of `answers` fits.
   */
  otherwise: string
  commands?: BotProfile["commands"]
}

/**
 * The keys are the kinds `serviceBot` accepts. Keys of `answers` must be in small letters, since
 * the text is lowered before the comparison, and the first one that fits wins, so a longer key has
 * to stand before a shorter one it begins with.
 */
const SCRIPTS: Record<string, Script> = {
  support: {
    username: "vellomirk",
    name: "Vellomirk",
    about: "Поддержка и уведомления",
    greeting: "Здравствуйте! Это поддержка Vellomirk. Опишите вопрос — мы ответим здесь.",
    answers: {},
    otherwise: "Спасибо, вопрос принят. Мы ответим в этом чате.",
  },
  exchange: {
    username: "vellomirk_exchange",
    name: "Обменник",
    about: "Обмен валюты внутри мессенджера",
    greeting: "Здравствуйте! Напишите «меню», чтобы увидеть команды.",
    answers: {
      меню: "Команды:\n/rate — курс\n/help — как проходит обмен",
      "/rate": "1 VLM = 1 USDT",
      курс: "1 VLM = 1 USDT",
      "/help": "Выберите направление обмена в кошельке, а здесь я расскажу о заявке.",
    },
    otherwise: "Не понял. Напишите «меню» — покажу, что умею.",
  },
  cafe: {
    username: "cafe_bot",
    name: "Кофейня",
    about: "Кофе навынос",
    greeting: "Добрый день! Что вам сварить?",
    answers: {
      меню: {
        content: "Капучино, 300 мл",
        meta: {
          invoice: { title: "Капучино", total_amount: 300, currency: "USDT", vlm_amount: 3 },
          buttons: [
            { label: "Оплатить 3 USDT VLM", callback: `${PAYMENT}cappuccino` },
            { label: "Где вы?", callback: "place" },
            { label: "Сайт", url: "https://example.com/" },
          ],
        },
      },
      "/menu": "Напишите «меню»",
    },
    otherwise: "Напишите «меню» — покажу, что есть.",
    commands: [{ command: "menu", description: "Что есть в кофейне" }],
  },
  botfather: {
    username: "botfather",
    name: "BotFather",
    about: "Создаёт ботов",
    greeting: "Здравствуйте! Здесь создают ботов. Напишите /newbot — спрошу имя и пришлю токен.",
    answers: {},
    otherwise: "Не понял. Напишите /newbot — создадим бота.",
    commands: [{ command: "newbot", description: "Создать бота" }],
  },
}
/**
 * What the payment button really takes. It has to agree with the 3 in the café's invoice and
 * button label, which are only shown.
 */
const PRICE = 3 * MILLION
/**
 * Offers the keys that are words, not commands: "меню" becomes the button "Меню", which is
 * understood when pressed because `botHears` lowers it again.
 */
const keyboardOf = ({ answers }: Script): ReplyKeyboard => {
  const words = Object.keys(answers).filter((word) => !word.startsWith("/"))
  return {
    rows: [words.map((word) => ({ text: word[0]!.toUpperCase() + word.slice(1) }))],
    placeholder: "Напишите «меню»…",
  }
}
export const ANSWER_DELAY = 300

/**
 * Asks for `is_bot` too, so a person's account under that name is never taken for the bot.
 */
const findBot = ({ accounts }: Service, username: string) =>
  accounts.users.find((user) => user.is_bot === true && user.username === username)

/** The bot that leads a chat of the service itself. */
export function serviceBot(app: Service, kind: string | undefined): UserRecord {
  // `hasOwn` keeps a kind such as "constructor" from reaching what every object inherits; it ends
  // in "not found" like an unknown or absent kind.
  const bot = kind && Object.hasOwn(SCRIPTS, kind) && findBot(app, SCRIPTS[kind]!.username)
  if (!bot) throw notFound("Такого чата нет")
  return bot
}

/** The service tells a person something in its own chat. */
export function tellPerson(app: Service, userId: number, content: string, draft: Partial<Draft> = {}): MessageRecord {
  const bot = serviceBot(app, "support")
  // `draft` is spread last, so a caller can replace even the type and the content.
  return postMessage(app, botChat(app, userId, bot, "support"), bot.id, { type: "text", content, ...draft })
}

interface Heard {
  bot: UserRecord
  chat: ChatRecord
  /** What the person wrote: "/start" when they have only opened the chat. */
  text: string
  /**
   * Absent when the chat was only opened.
   */
  message?: MessageRecord
}

/** Bots that follow no script: whoever returns true answers by itself. */
export const botListeners = shared<((heard: Heard) => boolean)[]>(() => [])

/** The bots answer what a person writes. */
export function botHears(app: Service, chat: ChatRecord, message?: MessageRecord) {
  // Listeners get the text in its original case, scripts the lowered one.
  const written = message ? message.content.trim() : "/start"
  const text = written.toLowerCase()
  const bot = chatStore(app)
    .membersOf(chat.id)
    .map(({ user_id }) => app.accounts.users.get(user_id))
    .find((user) => user?.is_bot)
  // `some` stops at the first listener that returns true, so later ones don't hear the message at
  // all.
  if (!bot || botListeners(app).some((answers) => answers({ bot, chat, text: written, message }))) return
  const script = Object.values(SCRIPTS).find(({ username }) => username === bot.username)
  // A bot without a script says nothing of its own accord.
  if (!script) return
  const known = Object.entries(script.answers).find(([start]) => text.startsWith(start))?.[1]
  // The order decides: the greeting for exactly "/start", then the receipt for a file whatever its
  // caption, and only then the answers. "/rate today" finds "/rate", because the beginning is
  // enough.
  const said = text === "/start" ? script.greeting : message?.file ? "Файл получен." : (known ?? script.otherwise)
  const { content, meta } = typeof said === "string" ? { content: said, meta: {} } : said
  // False for a bot without answers, which would get an empty row of keys; spreading false into
  // `meta` adds nothing.
  const keyboard = Object.keys(script.answers).length > 0 && { reply_keyboard: keyboardOf(script) }
  // "Приложение https://…": the page to try out.
  const [, page] = /^приложение (https:\S+)/i.exec(message?.content ?? "") ?? []
  const app_page = page && { buttons: [{ label: "Открыть приложение", web_app: page }] }
  app.clock.after(ANSWER_DELAY, () => {
    // The chat may have been deleted during the delay.
    if (!chatStore(app).chats.get(chat.id)) return
    // `app_page` comes last, so its button replaces those of a scripted answer.
    postMessage(app, chat, bot.id, { type: "text", content, meta: { ...keyboard, ...meta, ...app_page } })
  })
}

/** The bots that are there from the start. */
export function bots(app: Service) {
  const { http, accounts } = app
  const botOf = (id: unknown) => {
    const bot = accounts.users.get(Number(id))
    if (!bot?.is_bot) throw notFound("Такого бота нет")
    return bot
  }
  http.get("/api/bots/peer/:id{[0-9]+}", ({ params }): BotProfile => {
    const { username } = botOf(params.id)
    return { commands: Object.values(SCRIPTS).find((script) => script.username === username)?.commands ?? [] }
  })

  http.post("/api/bots/callback", ({ user, body }): BotCallbackReply => {
    const { chat, message } = openMessage(app, user.id, body.message_id)
    const bot = botOf(message.sender_id)
    const data = String(body.data)
    // Only data from a button of this very message counts, so a payment can't be started with data
    // the bot never offered.
    if (!message.meta.buttons?.some(({ callback }) => callback === data)) throw notFound("Такой кнопки нет")
    if (!data.startsWith(PAYMENT)) {
      app.sockets.sendTo(user.id, "bot:toast", () => ({ text: "Мы на первом этаже, у окна", alert: true }))
      return {}
    }
    // The price the person saw is checked before the coins are taken, and the thanks are posted
    // only after that: if either step throws, no thanks appear.
    checkPrice(PRICE, body.expected_price)
    take(app, user.id, { sum: PRICE, type: "charge", chat_id: chat.id })
    postMessage(app, chat, bot.id, { type: "text", content: "Спасибо! Уже варим." })
    return { paid: true }
  })

  http.post("/api/bots/webapp/init", ({ user, body }): WebAppInitReply => {
    const bot = botOf(body.user_id)
    const { id, display_name: first_name, username } = user
    const fields = new URLSearchParams({
      auth_date: String(Math.floor(app.clock.now() / 1000)),
      user: JSON.stringify({ id, first_name, username }),
      ...(body.start_param ? { start_param: String(body.start_param) } : {}),
    })
    // Each bot has a key of its own, so data signed for one doesn't verify for another. The hex
    // text itself is the key, not the bytes it stands for.
    const key = app.state.secret(`bot_key_${bot.id}`, () => randomBytes(32).toString("hex"))
    // Signed are the decoded pairs, sorted and joined by line breaks: `auth_date`, then
    // `start_param` if there is one, then `user`. A checker must build the same text and leave out
    // `hash`, which is added only afterwards.
    const text = [...fields].map(([name, value]) => `${name}=${value}`).sort()
    fields.set("hash", createHmac("sha256", key).update(text.join("\n")).digest("hex"))
    return { init_data: fields.toString() }
  })
  http.post("/api/bots/webapp/data", ({ user, body }) => {
    const bot = botOf(body.user_id)
    // Data from the page is answered only in a chat that exists already; the echo is cut to 1000
    // characters.
    const chat = chatStore(app).between(user.id, bot.id)
    if (!chat) throw notFound("Сначала напишите боту")
    postMessage(app, chat, bot.id, { type: "text", content: `Получено: ${String(body.data).slice(0, 1000)}` })
  })

  for (const { username, name, about } of Object.values(SCRIPTS)) {
    // Accounts that exist are left as they are, so a restart on kept state adds no second bot.
    if (findBot(app, username)) continue
    app.accounts.addUser({
      username,
      about,
      display_name: name,
      is_bot: true,
      official: username.startsWith("vellomirk"),
    })
  }
}
