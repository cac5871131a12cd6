import type { AdCampaign, AdPlace, AdsConfig } from "@contract/ads.ts"
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { startForm, subjectFault, subjectOf, withAdult, withChannel } from "./campaign-form.ts"
import { budgetFault, planOf } from "./campaign-plan.ts"
import { campaignStatus, placeName, progressOf } from "./campaign-texts.ts"

const CFG: AdsConfig = {
  min_budget: 1,
  places: { channels: true, board: true, popup: true },
  plain_places: ["channels", "board", "popup"],
  adult_places: ["channels"],
  place_min: { channels: 1, popup: 3 },
  min_cpm: 2,
  speeds: [1, 2, 4],
  can_adult: true,
  auto_approve: false,
}
const channelNamed = (id: number, more: Partial<Chat> = {}): Chat =>
  ({ id, type: "channel", name: "Ромашка", username: "romashka", about: "Цветы с доставкой", ...more }) as Chat
const COPY = { title: "Старое", text: "Старый текст объявления", url: "@old", places: ["board"], categories: [] }
const copied = (more: Partial<AdCampaign>) => ({ ...COPY, ...more }) as AdCampaign

const plan = (budget: string, more: { speed?: number; balance?: number; channels?: number } = {}) => {
  const { speed = 1, balance = 100, channels = 1 } = more
  return planOf({ places: ["channels"], speed, budget, balance }, { ...CFG, place_min: { channels } })
}

test("what the budget buys follows the places by how much is shown there", () => {
  const forecast = { places: { channels: { views: 3000 }, popup: { people: 1000 } } }
  const choice = { places: ["channels", "popup"] as AdPlace[], speed: 2, budget: "6", balance: null }
  expect(planOf(choice, CFG, forecast)).toMatchObject({ cpm: 3, views: 2000, clicks: [10, 30], days: 1, lacking: 0 })
  expect(planOf(choice, CFG)).toMatchObject({ cpm: 4, views: 1500, days: null })
})

test.each([
  ["1,5", 1.5],
  ["1.2.3", 0],
  ["", 0],
])("%s is a budget of %d", (typed, budget) => expect(plan(typed).budget).toBe(budget))

test("1000 views at a price of 1.1 cost 1.1", () => expect(plan("1.1", { channels: 1.1 }).views).toBe(1000))

test.each([
  ["5", 3.004, 2],
  ["1.1", 1, 0.1],
  ["0.3", 0.1, 0.2],
  ["5", 5, 0],
  ["5", 4.999999, 0.01],
])("with %s wanted and %d there, %d is lacking", (budget, balance, lacking) =>
  expect(plan(budget, { balance }).lacking).toBe(lacking),
)

test("the least sum is 1000 views at the chosen speed", () => {
  const dear = { channels: 2, speed: 4 }
  expect(budgetFault(plan("7,99", dear), CFG)).toBe("Минимум — 8 USDT VLM (это 1000 просмотров при выбранной скорости)")
  expect(budgetFault(plan("0.5"), CFG)).toBe("Минимум — 1 USDT VLM")
  expect(budgetFault(plan("8", dear), CFG)).toBe("")
})

test("a link typed before stands in for no channel", () => {
  const channels = [channelNamed(1)]
  const typed = { ...startForm({}, channels, CFG), url: "https://shop.example", title: "Магазин", text: "Всё для дома" }
  const faultOf = (form: typeof typed) => subjectFault(form, subjectOf(form, channels, CFG))
  expect(faultOf(typed)).toBe("")
  const unchosen = { ...typed, kind: "channel" as const }
  expect(faultOf(unchosen)).toContain("Выберите канал")
  const chosen = { ...unchosen, ...withChannel(unchosen, channels[0]!, CFG) }
  expect(faultOf(chosen)).toBe("")
  expect(chosen).toMatchObject({ title: "Канал «Ромашка»", text: "Всё для дома", url: "@romashka" })
})

test.each([
  ["@ab", false],
  ["@1shop", false],
  ["@my_shop", true],
  ["http://shop.example", false],
  ["HTTPS://shop.example", true],
  ["https://", false],
])("%s as a link: %s", (url, isValid) => {
  const form = { ...startForm({}, [], CFG), url, title: "Магазин", text: "Всё для дома" }
  expect(subjectFault(form, subjectOf(form, [], CFG)) === "").toBe(isValid)
})

test("a form begins with its channel or its model, and 18+ leaves only the places for it", () => {
  const adult = channelNamed(2, { adult: true, adult_status: "pending" })
  const form = startForm({ chatId: 2 }, [adult], CFG)
  expect(subjectFault(form, subjectOf(form, [adult], CFG))).toContain("на проверке")
  expect(startForm({ chatId: 3 }, [adult], CFG)).toMatchObject({ kind: "link", title: "", url: "" })
  expect(startForm({ from: copied({ budget: 2 }) }, [], { ...CFG, min_budget: 3 })).toMatchObject({
    kind: "link",
    url: "@old",
    places: ["board"],
    budget: "3",
    speed: 2,
  })
  const both = { ...startForm({}, [], CFG), places: ["board", "channels"] as AdPlace[] }
  expect(subjectOf({ ...both, ...withAdult(true, CFG) }, [], CFG).places).toEqual(["channels"])
  expect(withAdult(true, { ...CFG, adult_places: [] }).places).toEqual([])
})

test("a campaign says how it stands", () => {
  const rejected = campaignStatus(copied({ status: "rejected", returned: 5 }))
  expect(rejected.line).toBe("Не подходит под правила. Вернулось 5 USDT VLM.")
  expect(campaignStatus(copied({ status: "finished", end_reason: "budget" })).chip).toBe("Деньги закончились")
  expect(progressOf(copied({ budget: 5, spent: 6 }))).toBe(100)
  expect([placeName("channels", true), placeName("wall", false)]).toEqual(["В каналах 18+", "wall"])
})
