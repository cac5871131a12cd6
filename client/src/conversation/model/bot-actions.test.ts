/*
 * Pins down which reply keyboard is shown, how an invoice is worded, and when a repeated press
 * counts as the same message. The screen in the last test is a stub with just what `tellBot`
 * touches, and its sending fails each time after noting the id it was given.
 */
import type { MessageMeta } from "@contract/message.ts"
import { expect, test } from "vitest"
import type { ChatMessage } from "../shared/message.ts"
import { invoiceText, replyKeyboardOf, tellBot } from "./bot-actions.ts"
import type { OpenScreen } from "./open-screen.ts"

const [me, bot] = [1, 2]
const said = (sender_id: number, meta: MessageMeta = {}) => ({ sender_id, meta }) as ChatMessage
const keyboard = { rows: [[{ text: "Меню" }]] }
const once = { ...keyboard, one_time: true }

// Messages stand oldest first. In "serves once" the bot's last message has no keyboard, so the
// search goes back past the person's answer and finds the one-time keyboard already used.
test.each([
  ["stays after an answer", [said(bot, { reply_keyboard: keyboard }), said(me)], keyboard],
  ["is passed over by a message without one", [said(bot, { reply_keyboard: keyboard }), said(bot)], keyboard],
  ["serves once", [said(bot, { reply_keyboard: once }), said(me), said(bot)], null],
  ["waits for the answer", [said(me), said(bot, { reply_keyboard: once })], once],
  ["is withdrawn", [said(bot, { reply_keyboard: keyboard }), said(bot, { remove_keyboard: true })], null],
])("a bot's keyboard %s", (_, messages, expected) => {
  expect(replyKeyboardOf(messages, me)).toEqual(expected)
})

test("an invoice tells what goes where", () => {
  // The total is in hundredths, so 990 reads as 9,9; the amount taken from the balance is written
  // as it is.
  const invoice = { title: "Кофе", total_amount: 990, currency: "RUB", vlm_amount: 17.5 }
  expect(invoiceText(invoice, "Кофейня")).toBe(
    "«Кофе». К оплате 9,9 RUB — с баланса спишется 17,5 USDT VLM. Получатель — владелец бота «Кофейня». Деньги уйдут сразу, вернуть их может только получатель.",
  )
})

test("a key whose answer was lost says nothing twice, and speaks again once its word has arrived", async () => {
  const messages: ChatMessage[] = []
  const used: string[] = []
  const screen = {
    chatId: 5,
    app: { getState: () => ({ user: { id: me } }) },
    list: { followBottom() {} },
    toast() {},
    conversation: {
      getState: () => ({ messages }),
      async sendText(_: string, { sendId }: { sendId: string }) {
        used.push(sendId)
        throw new Error("Нет соединения с сервером")
      },
    },
  } as unknown as OpenScreen
  await tellBot(screen, "Ещё")
  const shown = { ...said(me), payload: { t: "text", text: "Ещё" } } as const
  // The copy still on its way has no server id, so the second press finds no earlier message and
  // keeps the first id.
  messages.push({ ...shown, id: "tmp-1" })
  await tellBot(screen, "Ещё")
  // With a server id the same words count as arrived, so the third press is a new message with a
  // new id.
  messages.push({ ...shown, id: 7 })
  await tellBot(screen, "Ещё")
  expect([used[1] === used[0], used[2] === used[0]]).toEqual([true, false])
})
