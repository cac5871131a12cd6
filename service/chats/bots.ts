import type { ReplyKeyboard } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { postMessage } from "./chat-ops.ts"
import type { ChatRecord, MessageRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"

interface Script {
  username: string
  name: string
  about: string
  greeting: string
  /** The answer to a text that begins like the key. */
  answers: Record<string, string>
  otherwise: string
}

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
}
const KEYBOARD: ReplyKeyboard = { rows: [[{ text: "Меню" }, { text: "Курс" }]], placeholder: "Напишите «меню»…" }
const ANSWER_DELAY = 300

const findBot = ({ accounts }: Service, username: string) =>
  accounts.users.find((user) => user.is_bot === true && user.username === username)

/** The bot that leads a chat of the service itself. */
export function serviceBot(app: Service, kind: string | undefined): UserRecord {
  const bot = kind && Object.hasOwn(SCRIPTS, kind) && findBot(app, SCRIPTS[kind]!.username)
  if (!bot) throw notFound("Такого чата нет")
  return bot
}

/** The scripted bots answer what a person writes; "/start" is what opening the chat says. */
export function botHears(app: Service, chat: ChatRecord, message?: MessageRecord) {
  const text = message ? message.content.trim().toLowerCase() : "/start"
  const bot = chatStore(app)
    .membersOf(chat.id)
    .map(({ user_id }) => app.accounts.users.get(user_id))
    .find((user) => user?.is_bot)
  const script = Object.values(SCRIPTS).find(({ username }) => username === bot?.username)
  if (!bot || !script) return
  const known = Object.entries(script.answers).find(([start]) => text.startsWith(start))?.[1]
  const content = text === "/start" ? script.greeting : message?.file ? "Файл получен." : (known ?? script.otherwise)
  const meta = Object.keys(script.answers).length > 0 ? { reply_keyboard: KEYBOARD } : {}
  app.clock.after(ANSWER_DELAY, () => {
    if (chatStore(app).chats.get(chat.id)) postMessage(app, chat, bot.id, { type: "text", content, meta })
  })
}

/** The bots that are there from the start. */
export function bots(app: Service) {
  for (const { username, name, about } of Object.values(SCRIPTS)) {
    if (findBot(app, username)) continue
    app.accounts.addUser({ username, about, display_name: name, is_bot: true, official: true })
  }
}
