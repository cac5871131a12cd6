/*
 * Carries out what a person presses in a chat with a bot: inline buttons, keys of the reply
 * keyboard, web apps and invoices. An inline press goes from `pressBotButton` to `press`, which
 * picks one branch; callback data goes on to `callBack`, and what fits no branch is said as a
 * message by `tellBot`. Messages and plain callbacks pass through `effects`, kept by chat, while
 * payments go through `payOnce`. Errors of inline presses travel up to `pressBotButton` and end as
 * a toast there.
 */
import type { BotCallback, BotCallbackReply } from "@contract/bots.ts"
import type { BotButton, Invoice, ReplyKeyboard } from "@contract/message.ts"
import { raise } from "@/core/base/window-events.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { safeWebAppUrl } from "@/core/links/links.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { fmtCoin, fmtVlm } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import { chatMemory } from "./chat-memory.ts"
import type { OpenScreen } from "./open-screen.ts"

/**
 * Callback data with this beginning is paid for after a question; it still goes to the service
 * whole, prefix included.
 */
const INVOICE_CALLBACK_PREFIX = "__pay_vlm__:"

/** The keyboard that the bot has laid out; its newest word on it counts. */
export function replyKeyboardOf(messages: ChatMessage[], myId: number): ReplyKeyboard | null {
  // The walk is from the newest message back, so this means that the person has written something
  // after the message being looked at.
  let hasAnswered = false
  for (const { sender_id, meta } of messages.toReversed()) {
    if (sender_id === myId) {
      hasAnswered = true
      continue
    }
    // Checked before the keyboard, so a message that carries both withdraws it, and older
    // keyboards don't come back.
    if (meta.remove_keyboard) return null
    const { reply_keyboard: keyboard } = meta
    // A used one-time keyboard ends the search with nothing; it doesn't uncover the keyboard
    // before it.
    if (keyboard) return keyboard.one_time && hasAnswered ? null : keyboard
  }
  return null
}

export function openWebApp({ tools, toast }: OpenScreen, link: string, title?: string) {
  const url = safeWebAppUrl(link)
  if (url) tools.setState({ webApp: { url, title } })
  else toast("Бот прислал небезопасную ссылку — она не открыта", "error")
}

/** Of each chat, until the page goes: after a lost answer nothing is said or paid twice. */
const effects = chatMemory(() => oneEffect())

/**
 * A failed send is told here and not thrown on, which lets `pressReplyKey` drop the promise.
 */
export async function tellBot({ chatId, list, conversation, app, toast }: OpenScreen, text: string) {
  list.followBottom()
  const me = app.getState().user.id
  // Only messages with a server id count. A copy still on its way leaves `before` as it was, so
  // pressing again repeats the same effect.
  const isSame = (message: ChatMessage) =>
    hasServerId(message) && message.sender_id === me && message.payload.text === text
  // Once it has arrived, the next press says it again, also when only its answer was lost.
  const before = conversation.getState().messages.findLast(isSame)?.id
  const say = (sendId: string) => conversation.sendText(text, { sendId })
  // The text and the last arrived message with that text name the effect. While `before` is
  // undefined, a retry is the same one; once message 7 has arrived, the pair differs and the words
  // go out anew.
  await effects(chatId)([text, before], say).catch((error) => tellFailure(toast, error))
}

export function pressReplyKey(screen: OpenScreen, key: ReplyKeyboard["rows"][number][number]) {
  const { text, web_app, request } = key
  if (web_app) return openWebApp(screen, web_app, text)
  // Nothing is read from the device: the person gets a hint, and the key's own text is still sent
  // below.
  if (request === "contact") {
    screen.toast("Бот запрашивает контакт — отправьте номер текстом, если хотите", "info")
  } else if (request) {
    screen.toast("Бот запрашивает геолокацию — отправьте адрес текстом, если хотите", "info")
  }
  void tellBot(screen, text)
}

export function invoiceText({ title, total_amount, currency, vlm_amount }: Invoice, owner: string): string {
  // The total comes in hundredths of the currency: 990 is shown as 9,9.
  const sum = `К оплате ${fmtVlm(total_amount / 100)} ${currency}`
  const taken = vlm_amount === undefined ? "" : ` — с баланса спишется ${fmtCoin(vlm_amount)}`
  return `${title ? `«${title}». ` : ""}${sum}${taken}. Получатель — владелец бота «${owner}». Деньги уйдут сразу, вернуть их может только получатель.`
}

async function callBack({ chatId, chat, toast }: OpenScreen, data: string, message: ChatMessage) {
  const path = "/api/bots/callback"
  // The id converts to a number because `pressBotButton` lets through only messages that have one
  // from the server.
  const body: BotCallback = { chat_id: chatId, message_id: Number(message.id), data }
  if (!data.startsWith(INVOICE_CALLBACK_PREFIX)) {
    // The body names the effect, so the same data on the same message is one effect, and another
    // button is a different one.
    return effects(chatId)(body, (idemKey) => api<BotCallbackReply>(path, { method: "POST", body, idemKey }))
  }
  const { invoice } = message.meta
  // Nobody agrees to a sum they aren't told.
  if (!invoice) throw new Error("В этом счёте нет суммы — оплатить его нельзя")
  // Without an argument the price is the invoice's own. If that is missing too, the first question
  // names no sum and 0 is sent as the expected price; an answer of `PRICE_CHANGED` with 17.5 then
  // leads to a second question that names 17,5.
  const pay = async (expected_price = invoice.vlm_amount): Promise<void> => {
    const text = invoiceText({ ...invoice, vlm_amount: expected_price }, chat().name)
    // The bot's own words stand first in the text, and can name another sum.
    const confirmLabel = expected_price === undefined ? "Оплатить" : `Оплатить ${fmtCoin(expected_price)}`
    // A refusal ends it quietly, before any request is made.
    if (!(await askConfirm({ title: "Оплатить счёт с баланса?", text, confirmLabel }))) return
    try {
      // Without a sum nothing is paid yet: the service tells it, and the question comes again.
      const { paid } = await payOnce<BotCallbackReply>(path, body, { expected_price: expected_price ?? 0 })
      if (paid) toast("Оплачено с баланса", "success")
    } catch (error) {
      const { code, amount } = error as ApiError
      // Without a new amount there is nothing to ask about, so the error goes up like the others.
      if (code !== "PRICE_CHANGED" || amount === undefined) throw error
      // The invoice goes on naming the old price.
      tellFailure(toast, error)
      // Each new price needs its own consent. The rounds end with a payment, a refusal or another
      // error.
      await pay(amount)
    }
  }
  await pay()
}

async function press(screen: OpenScreen, button: BotButton, message: ChatMessage): Promise<unknown> {
  const { toast, tools, chat, flags } = screen
  const { label, value, web_app, callback, action, session_id, login_id, channel_id, username, need } = button
  if (web_app) return openWebApp(screen, web_app, label)
  // Actions on sessions and logins work in the service's chat alone; elsewhere such a button falls
  // through to its callback or its text.
  const isService = Boolean(chat().service)
  if (action === "terminate_session" && isService) {
    await api(`/api/sessions/${session_id}`, { method: "DELETE" })
    return toast("Сеанс завершён", "success")
  }
  if (action === "dismiss") return
  if (action === "adult_camera" && flags().moderationFace) return tools.setState({ cameraCheck: Number(channel_id) })
  if ((action === "approve_login" || action === "deny_login") && isService) {
    const allow = action === "approve_login"
    await api(`/api/auth/pending/${login_id}/decide`, { method: "POST", body: { allow } })
    return allow ? toast("Вход разрешён", "success") : toast("Вход отклонён. Смените пароль: его кто-то знает", "error")
  }
  if (action === "open_handle" && username) return raise("vm:open-handle", username)
  if (action === "need_vlm") {
    // A missing or unreadable amount becomes 0.
    const amount = Number(need) || 0
    return raise("vm:need-vlm", { need: amount, amount, reason: label })
  }
  if (callback) return callBack(screen, callback, message)
  return tellBot(screen, value || label)
}

export function pressBotButton(screen: OpenScreen, button: BotButton, message: ChatMessage) {
  // A message without a server id can't be named to the service, so the press does nothing.
  if (hasServerId(message)) press(screen, button, message).catch((error) => tellFailure(screen.toast, error))
}
