/*
 * Checks how a seller's listing becomes editable text, how that text becomes a request or errors,
 * and how the deal limit is put into words. One listing and one set of stats serve the cases, and
 * the request cases start from the form that `formOf` opens and change single fields of it.
 */
import type { P2PListing, P2PStats } from "@contract/p2p.ts"
import { expect, test } from "vitest"
import { dealLadderText, type FormFields, formOf, requestOf, toTextMethod } from "./listing-form.ts"

/**
 * Formatted sums may hold no-break spaces, while the expected texts below are typed with plain
 * ones.
 */
const plain = (text: string) => text.replaceAll("\u00a0", " ")
/**
 * Names just the cap, so every other limit comes from the defaults: the last ladder case gets its
 * 5 000 ₽ and 10 deals there.
 */
const stats: P2PStats = { max_deal_rub: 300_000 }
/**
 * `max_fiat` lies above the cap of 300 000 on purpose, so that opening the form has to lower it.
 */
const listing = {
  listed: true,
  sell_left: 40,
  percent: 2.5,
  min_fiat: 500,
  max_fiat: 900_000,
  terms: "",
  about: "о себе",
  methods: [{ id: 7, type: "sbp", bank: "Т-Банк", holder: "Анна С.", details: "+7 900", daily_limit_rub: 5000 }],
  deal_cap_rub: 5000,
} as unknown as P2PListing

test("requisites of the older kinds become text, with all that they told", () => {
  expect(toTextMethod(listing.methods[0]!)).toEqual({
    id: 7,
    type: "text",
    bank: "Т-Банк",
    holder: "",
    daily_limit_rub: "5000",
    details: "СБП +7 900\nТ-Банк\nАнна С.",
  })
  const card = { type: "card" as const, details: "2202", daily_limit_rub: null }
  expect(toTextMethod(card)).toMatchObject({ bank: "Карта", details: "2202", daily_limit_rub: "" })
})

test("an untouched amount lists no more than what is left, an unreadable one nothing at all", () => {
  const form = formOf(listing, stats)
  // Naming `amount` among the changes is what counts as touching it, even when the new text is
  // empty.
  const ask = (changes: Partial<FormFields>) =>
    requestOf({ ...form, ...changes }, { listing, stats, touchedAmount: changes.amount !== undefined })
  // "3,5" percent becomes 350 basis points. The emptied limits fall back to 500 and to the cap
  // from the stats.
  expect(ask({ percent: "3,5", min_rub: "", max_rub: "" })).toMatchObject({
    body: { amount: 40, sell_left: 40, percent_bps: 350, min_rub: 500, max_rub: 300_000, about: "о себе" },
  })
  expect(ask({ amount: "60,5" })).toMatchObject({ body: { amount: 60.5 } })
  expect(ask({ amount: "60,5" })).not.toHaveProperty("body.sell_left")
  // Zero passes here because the listing is already up; for one that isn't listed it would be an
  // error.
  expect(ask({ amount: "0" })).toMatchObject({ body: { amount: 0 } })
  for (const amount of ["", "1,2,3"]) expect(ask({ amount })).toHaveProperty("errors.amount")
  const first = requestOf(formOf(null, stats), { listing: null, stats, touchedAmount: false })
  expect(first).toHaveProperty("errors.amount")
  expect(ask({ percent: "" })).toHaveProperty("errors.percent")
  // Blanks and line breaks alone are no requisites, so the method is dropped without an error.
  expect(ask({ methods: [{ ...form.methods[0]!, details: " \n" }] })).toMatchObject({ body: { methods: [] } })
})

// In this table `undefined` is a seller with no further tier, while `null` stands for having no
// listing at all.
test.each<[P2PListing["next_tier"] | null, string]>([
  [undefined, "Ваш лимит сейчас — до 5 000 ₽ за сделку. Это максимум."],
  [
    { deals_left: 11, max_rub: 20_000 },
    "Ваш лимит сейчас — до 5 000 ₽ за сделку. Ещё 11 успешных сделок — и он сам вырастет до 20 000 ₽.",
  ],
  [
    { deals_left: 1, success_pct: 95, max_rub: 20_000 },
    "Ваш лимит сейчас — до 5 000 ₽ за сделку. Ещё 1 успешная сделка и не меньше 95% сделок без проигранных споров и просрочек — и он сам вырастет до 20 000 ₽.",
  ],
  [
    { deals_left: 0, success_pct: 95, max_rub: 20_000 },
    "Ваш лимит сейчас — до 5 000 ₽ за сделку. Нужно не меньше 95% сделок без проигранных споров и просрочек — тогда он вырастет до 20 000 ₽.",
  ],
  [null, "Новичок берёт до 5 000 ₽ за сделку, пока не наберёт 10 сделок."],
])("a seller reads how their limit grows: %j", (next_tier, text) => {
  expect(plain(dealLadderText(next_tier === null ? null : { ...listing, next_tier }, stats))).toBe(text)
})
