import { expect, test } from "vitest"
import { cardLiveText, formatCardExpiry, formatCardNumber } from "./card-text.ts"
import { formatPhone, isPayerPhoneValid } from "./payer-phone.ts"
import { depositStatusText, methodOrFallback } from "./rub-deposit.ts"

test("card and phone take their form as they are typed", () => {
  expect(["4111", "41111", "41111111111111112222"].map(formatCardNumber)).toEqual([
    "4111",
    "4111 1",
    "4111 1111 1111 1111 222",
  ])
  expect(["1", "12", "122", "12/255"].map(formatCardExpiry)).toEqual(["1", "12", "12/2", "12/25"])
  const phones: [string, string][] = [
    ["8 912 345 67 89", "+7 912 345-67-89"],
    ["+7 912 345 67 89", "+7 912 345-67-89"],
    ["79123456789", "+7 912 345-67-89"],
    ["9", "+7 9"],
    ["+7 912 3", "+7 912 3"],
    ["8", "+7 "],
    ["+7", "+7"],
    ["+", "+"],
    ["", ""],
  ]
  for (const [typed, shown] of phones) expect(formatPhone(typed)).toBe(shown)
  expect(["+7 912 345-67-89", "+7 812 345-67-89", "+7 912 345-67-8"].map(isPayerPhoneValid)).toEqual([
    true,
    false,
    false,
  ])
})

test("each state of a request says what is awaited", () => {
  const request = { id: 1, method: "cardpay", rub: 1500, vlm: 15 }
  const states: [Parameters<typeof depositStatusText>[0], string][] = [
    [null, ""],
    [{ ...request, status: "paid", credited: 15.639 }, "Зачислено +15,64 USDT VLM"],
    [{ ...request, status: "expired" }, "Истекла"],
    [{ ...request, status: "failed", error: "Отказ" }, "Отказ"],
    [{ ...request, status: "pending", stage: "CARD_BANK" }, "Ждёт код из SMS"],
    [{ ...request, status: "created", method: "sbp" }, "Готовим QR для оплаты…"],
    [{ ...request, status: "pending", method: "sbp", pay_url: "https://bank" }, "Ждёт оплаты по QR"],
  ]
  for (const [deposit, text] of states) expect(depositStatusText(deposit)).toBe(text)
  expect(["rfnspk", "other"].map((key) => methodOrFallback([], key).phone)).toEqual([false, true])
})

test("the bank's page is followed in words", () => {
  const steps: [Parameters<typeof cardLiveText>[0], string][] = [
    [undefined, "Готовим оплату — обычно около минуты…"],
    [{ stage: "CARD_BANK" }, "Открываем окно банка для подтверждения…"],
    [{ bank_step: "loading" }, "Банк отправляет SMS с кодом — поле появится через несколько секунд…"],
    [
      { checking: true, bank_step: "error", code_error: "неверный код" },
      "Неверный код — ждём ответ платёжного сервиса…",
    ],
    [{ checking: true, bank_step: "ok" }, "Банк подтвердил операцию — завершаем оплату…"],
    [
      { site_attempt: 1, site_attempts: 3 },
      "Платёжный сервис не принял данные перевода — пробуем ещё раз (попытка 2 из 3)…",
    ],
    [{ site_attempt: 3, site_attempts: 3 }, "Платёжный сервис не принял данные перевода — завершаем заявку…"],
  ]
  for (const [live, text] of steps) expect(cardLiveText(live, { stage: "CARD_EXCHANGE" })).toBe(text)
})
