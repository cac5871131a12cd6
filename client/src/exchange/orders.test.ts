/*
 * Checks the texts, times and sorting that buyers, sellers and moderators see of their orders.
 * Small builders make orders and messages with only the fields that a case needs, all on one fixed
 * day, so results don't depend on the clock. The moderator's row is rendered to static markup and
 * reduced to its visible words.
 */
import type { P2POrder, P2PSender, P2PStatus } from "@contract/p2p.ts"
import { createElement } from "react"
import { renderToStaticMarkup } from "react-dom/server"
import { expect, test } from "vitest"
import { P2PCaseRow } from "./case-list.tsx"
import { decisionQuestion, halvesOf } from "./case-texts.ts"
import { sortedDeals } from "./deals-list.tsx"
import { amountToCopy, lastMessagePreview, needsModerator, requisitesToCopy, waysToPay } from "./order-texts.ts"
import { formatCountdown } from "./order-times.ts"
import { isDealUnseen, orderTimeMs } from "./shared/p2p-marks.ts"

const at = (time: string) => `2026-03-05 ${time}`
/**
 * The cast hides all missing fields, so a test must give whatever its function reads. `updated_at`
 * is the same for each order unless it is overridden.
 */
const order = (id: number, status: P2PStatus, more: Partial<P2POrder> = {}) =>
  ({ id, status, updated_at: at("10:00:00"), ...more }) as P2POrder
/**
 * From the buyer's side by default; `mine` tells whether the reader wrote it.
 */
const said = (time: string, mine = false) => ({ sender: "customer" as const, text: "Привет", mine, at: at(time) })

test.each([
  ["11:02:05", "1:02:05"],
  ["10:01:05", "1:05"],
  ["10:00:00", "0:00"],
  ["09:00:00", "0:00"],
])("until %s there are %s left", (deadline, left) => {
  // From 10:00:00 to 11:02:05 there are 3725 seconds: 1 hour, 2 minutes and 5 seconds. A deadline
  // an hour ago is held at zero instead of going negative.
  expect(formatCountdown(at(deadline), orderTimeMs(at("10:00:00")))).toBe(left)
})

test("a deal is new only with what somebody else said since it was seen, on whatever device", () => {
  const isNew = (more: Partial<P2POrder>, seen = {}) => isDealUnseen(order(7, "paid", more), seen)
  const last_message = said("10:00:01")
  // In order: never seen; seen a second before the message; seen at that very second, which is
  // enough; seen according to the order's own `seen_at`; written by the reader; and no message at
  // all.
  expect([
    isNew({ last_message }),
    isNew({ last_message }, { 7: at("10:00:00") }),
    isNew({ last_message }, { 7: at("10:00:01") }),
    isNew({ last_message, seen_at: at("10:00:01") }),
    isNew({ last_message: said("10:00:01", true) }),
    isNew({}),
  ]).toEqual([true, true, false, false, false, false])
})

test("what waits for somebody stands first, then what happened last", () => {
  // The paid deal spoke last at 08:00 and still has to come before the completed one of 12:00, so
  // waiting outweighs time.
  const orders = [
    order(1, "paid", { last_message: said("08:00:00") }),
    order(2, "completed", { last_message: said("12:00:00") }),
    order(3, "created"),
  ]
  // These two share one `updated_at`, and the expected result puts the higher id first.
  const buys = [order(4, "completed"), order(5, "expired")]
  expect(sortedDeals({ orders, buys }).map(({ order }) => order.id)).toEqual([1, 3, 2, 5, 4])
  expect([orders[0]!, orders[2]!].map(lastMessagePreview)).toEqual(["Покупатель: Привет", "ждёт выбора"])
})

test("sums and requisites as bank apps take them, and as people choose them", () => {
  const sbp = { type: "sbp" as const, bank: "Т-Банк", details: "+7 900 123" }
  const text = { type: "text" as const, details: "Счёт 1\nБИК 2" }
  expect([1500, 575.5].map(amountToCopy)).toEqual(["1500,00", "575,50"])
  // Blanks go from a phone number, while free text keeps its blanks and line breaks, which are
  // part of it.
  expect([sbp, text].map(requisitesToCopy)).toEqual(["+7900123", "Счёт 1\nБИК 2"])
  // The same `sbp` account stands at both ends of the list and must be named once, at its first
  // place.
  expect(waysToPay([sbp, text, { type: "card" }, sbp])).toBe("СБП · Т-Банк, Реквизиты, Карта")
})

test("a moderator is offered when both have spoken, and in every dispute", () => {
  // Only the sender matters to the rule, so these messages have no text or time.
  const talk = (...senders: P2PSender[]) => senders.map((sender) => ({ sender }))
  // No `invite_after` is given, so the default of 4 applies.
  const paid = order(7, "paid", { can: { invite: true } })
  const cases: [P2PSender[], boolean][] = [
    [["operator", "operator", "operator", "system"], false],
    [["operator", "operator", "operator", "operator"], false],
    [["operator", "operator", "operator", "customer"], true],
    [["operator", "merchant", "merchant", "merchant"], true],
  ]
  // The joined senders label the check, so a failure tells which talk it was.
  for (const [senders, offered] of cases) expect(needsModerator(paid, talk(...senders)), senders.join()).toBe(offered)
  expect(needsModerator({ ...paid, status: "disputed" }, [])).toBe(true)
  // A dispute alone isn't enough: without the flag nothing is offered.
  expect(needsModerator({ ...paid, status: "disputed", can: {} }, [])).toBe(false)
})

test("a moderator reads what each decision moves, and what still waits", () => {
  // Seven coins and one millionth can't be halved evenly in six decimals. The seller gets the odd
  // millionth, and 3.5 and 3.500001 still add up to what was frozen.
  const disputed = order(7, "disputed", { kind: "buy", frozen: 7.000001, amount_usdt: 10, pay_total_rub: 575 })
  expect(halvesOf(disputed)).toEqual({ buyer: 3.5, seller: 3.500001 })
  // There are no halves to offer when nothing is frozen or the order is of the other kind.
  expect([halvesOf({ ...disputed, frozen: 0 }), halvesOf({ ...disputed, kind: "proc" })]).toEqual([null, null])
  // One switch on and one off: the expected text has a sentence about the seller and none about
  // the buyer.
  const switches = { suspend_operator: true, block_customer: false }
  expect(decisionQuestion({ ...disputed, frozen: 0 }, { action: "release", ...switches }).text).toBe(
    "10 USDT VLM уйдут покупателю. Продавец остаётся без монет по этой сделке. Продавец будет отключён от P2P. Отменить нельзя.",
  )
  // Icons and times are cut out whole, then each tag becomes a bar and runs of bars become one.
  // What is left is the row's words in reading order, whatever elements hold them.
  const read = (more: Partial<P2POrder>) =>
    renderToStaticMarkup(createElement(P2PCaseRow, { c: { ...disputed, ...more }, onOpen: () => {} }))
      .replace(/<svg.*?svg>|<time.*?time>/g, "")
      .replace(/<[^>]+>/g, "|")
      .replace(/\|+/g, "|")
  expect(read({ last_message: said("10:00:00") })).toBe("|Спор #7 · 575 ₽|Покупатель: Привет|решить|")
  // A closed deal under appeal shows the appeal in place of a last message or state.
  expect(read({ status: "cancelled", appealed_by: "customer" })).toBe(
    "|Спор #7 · 575 ₽|обжалование решения|обжалование|",
  )
  // A paid deal that nobody has disputed gets a mark of its own, and the reader's own message
  // begins with "Вы".
  expect(read({ status: "paid", last_message: said("10:00:00", true) })).toBe("|Спор #7 · 575 ₽|Вы: Привет|позвали|")
})
