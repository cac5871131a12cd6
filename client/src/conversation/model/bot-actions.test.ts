import type { MessageMeta } from "@contract/message.ts"
import { expect, test } from "vitest"
import type { ChatMessage } from "../shared/message.ts"
import { invoiceText, replyKeyboardOf } from "./bot-actions.ts"

const [me, bot] = [1, 2]
const said = (sender_id: number, meta: MessageMeta = {}) => ({ sender_id, meta }) as ChatMessage
const keyboard = { rows: [[{ text: "Меню" }]] }
const once = { ...keyboard, one_time: true }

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
  const invoice = { title: "Кофе", total_amount: 990, currency: "RUB", vlm_amount: 17.5 }
  expect(invoiceText(invoice, "Кофейня")).toBe(
    "«Кофе». К оплате 9,9 RUB — с баланса спишется 17,5 USDT VLM. Получатель — владелец бота «Кофейня». Деньги уйдут сразу, вернуть их может только получатель.",
  )
})
