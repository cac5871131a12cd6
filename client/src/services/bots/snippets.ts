/** The service's origin: in the phones' shells the page itself has another one. */
export const originOf = (apiBase: string) => new URL(apiBase).origin

export const methodUrl = (apiBase: string, token: string, method: string) => apiBase.replace("<token>", token) + method

export interface Snippet {
  label: string
  /**
   * For the screen: it may shorten the token or leave out the imports.
   */
  shown: string
  /**
   * For the clipboard: it holds the whole token.
   */
  copied: string
}

/**
 * The quote is a parameter because `pythonLine` writes single quotes and `linkSnippets` double
 * ones.
 */
const session = (origin: string, quote: string) =>
  `session=AiohttpSession(api=TelegramAPIServer.from_base(${quote}${origin}${quote}))`

/**
 * Here `token` is a word in the printed code; no real token is put in.
 */
export const pythonLine = (origin: string) => `Bot(token, ${session(origin, "'")})`
export const nodeLine = (origin: string) => `new Telegraf(token, { telegram: { apiRoot: '${origin}' } })`

/** What changes in the code of a bot that works in Telegram already. */
export function linkSnippets(origin: string, token: string): Snippet[] {
  // `{0}` and `{1}` have no dollar sign, so they stay in the text as they are, for telebot to fill
  // with the token and the method.
  const telebot = `telebot.apihelper.API_URL = "${origin}/bot{0}/{1}"`
  // Of the shown forms only the first has a part of the real token, its first 12 characters:
  // "123456789:AA…".
  return [
    {
      label: "Python · aiogram 3",
      shown: `Bot("${token.slice(0, 12)}…", ${session(origin, '"')})`,
      copied: [
        "from aiogram.client.session.aiohttp import AiohttpSession",
        "from aiogram.client.telegram import TelegramAPIServer",
        `bot = Bot("${token}", ${session(origin, '"')})`,
      ].join("\n"),
    },
    {
      label: "Python · pyTelegramBotAPI (telebot)",
      shown: telebot,
      copied: ["import telebot", telebot, `bot = telebot.TeleBot("${token}")`].join("\n"),
    },
    {
      label: "Python · python-telegram-bot",
      shown: `.base_url("${origin}/bot")`,
      copied: `Application.builder().token("${token}").base_url("${origin}/bot").build()`,
    },
    {
      label: "Node · telegraf / grammY",
      shown: `new Telegraf(token, { telegram: { apiRoot: "${origin}" } })`,
      copied: [
        `new Telegraf("${token}", { telegram: { apiRoot: "${origin}" } })`,
        `// grammY: new Bot(token, { client: { apiRoot: "${origin}" } })`,
      ].join("\n"),
    },
    {
      label: "Проверка",
      shown: `curl -s ${origin}/bot<токен>/getMe`,
      copied: `curl -s ${origin}/bot${token}/getMe`,
    },
  ]
}
