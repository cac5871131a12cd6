/*
 * Checks the sentences that buildRulesSections makes out of server limits: units, plural forms,
 * the seller's steps and what is left out when values are missing. Each test passes only the
 * groups it needs.
 */
import type { Rules } from "@contract/rules.ts"
import { expect, test } from "vitest"
import { buildRulesSections } from "./service-rules.ts"

/** What the section says, with plain blanks. */
function text(rules: Rules, key: string): string {
  // An unknown key makes the destructuring throw, which fails the test.
  const { items } = buildRulesSections(rules).find((section) => section.key === key)!
  // \s also matches no-break spaces and the line breaks of the join, so expectations can use
  // ordinary spaces.
  return items.join("\n").replace(/\s/g, " ")
}

test("the rules tell the limits of the moment", () => {
  // Whole hours are told in hours, so 120 and 60 become "2 ч" and "1 ч", while 90 stays "90 мин".
  const p2p = { pay_window_min: 90, confirm_window_min: 120, auto_dispute_min: 60, overdue_strikes: 21 }
  const escrow = { fee_pct: 2.5, min_fee: 0.5, premium_discount_pct: 50, accept_hours: 48 }
  const deals = text({ p2p }, "p2p")
  expect(deals).toContain("На перевод — 90 мин, потом")
  expect(deals).toContain("у него 2 ч. Не подтвердил — покупатель может открыть спор, а через 1 ч после")
  expect(deals).toContain("21 сделка подряд")
  expect(text({ escrow, board: { fee_pct: 4 } }, "escrow")).toContain(
    "2,5 % от суммы, не меньше 0,5 USDT VLM, с Premium — на 50 % меньше. Её платит",
  )
})

test("a seller's limit grows by steps", () => {
  const deal_ladder = [
    { max_rub: 5000 },
    { deals: 1, max_rub: 20_000 },
    { deals: 10, success_pct: 95, max_rub: 100_000 },
  ]
  expect(text({ p2p: { deal_ladder, max_deal_rub: 100_000 } }, "p2p")).toContain(
    "сам: новый — до 5 000 ₽, от 1 успешной сделки — до 20 000 ₽, от 10 успешных сделок и не меньше 95 % сделок " +
      "без проигранных споров и просрочек — до 100 000 ₽. Больше 100 000 ₽ за раз нельзя.",
  )
  // An empty ladder counts as no ladder and takes the sentence about new sellers.
  expect(text({ p2p: { deal_ladder: [], new_operator_deals: 3 } }, "p2p")).toContain("пока не наберёт 3 сделки.")
})

test("what the server doesn't tell is not made up", () => {
  // A zero age falls back to 18 and a zero percentage drops the invitation. Without escrow data
  // its section is absent from the keys.
  const sections = buildRulesSections({ casino: { min_age: 0, ref_pct: 0 } })
  expect(sections.map(({ key }) => key)).toEqual(["wallet", "deposit", "withdraw", "p2p", "casino", "ads"])
  const all = sections.flatMap(({ items }) => items).join("\n")
  expect(all).not.toMatch(/undefined|null|NaN/)
  expect(all).not.toMatch(/Перевели после срока|«Пригласи трейдера»|«Пригласите друга»/)
  expect(all).toContain("Только с 18 лет")
})
