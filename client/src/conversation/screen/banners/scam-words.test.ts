import { expect, test } from "vitest"
import { scamAdvice, scamCategories } from "./scam-words.ts"

test.each<[string, string]>([
  ["Привет! Как дела?", ""],
  ["", ""],
  ["Скажите, пожалуйста, где код дома?", ""],
  ["Пришлите мне КОД из СМС", "code"],
  ["скиньте этот пароль", "code"],
  ["ВАША КАРТА ЗАБЛОКИРОВАНА, это служба безопасности", "bank"],
  ["переведи мне 5000", "money"],
  ["Займи денег, верну завтра", "money"],
  ["кинь на карту сбера 2202", "money"],
  ["доходность 300 в день, без вложений", "invest"],
  ["инвестируйте и получите 40 %", "invest"],
  ["Вы выиграли телефон! Оплатите только доставку", "prize"],
  [`вы выиграли ${"очень ".repeat(15)}много, оплатите доставку`, ""],
  ["смотри http://10.0.0.1/win.", "link"],
  ["смотри https://example.org/", ""],
  ["сотрудник банка просит код подтверждения", "code bank"],
])("%s", (text, categories) => {
  expect(scamCategories(text).join(" ")).toBe(categories)
})

test("each advice is given once", () => {
  expect(scamAdvice(["bank", "code", "bank"])).toHaveLength(2)
})

test("a stranger's text of nothing but stems doesn't hold up the page: it would run into the time limit", () => {
  for (const stem of ["заработ", "крипт", "код", "назов", "http://a."]) scamCategories(stem.repeat(10_000))
  scamCategories(`http://a${".".repeat(100_000)}x`)
}, 30_000)
