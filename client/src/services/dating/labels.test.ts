/*
 * Checks which unit `lastActiveText` picks and how it rounds, with times reckoned back from the
 * current moment.
 */
import { expect, test } from "vitest"
import { lastActiveText } from "./labels.ts"

test.each([
  [-60, "онлайн недавно"],
  [9.9, "онлайн недавно"],
  [10.6, "11 мин назад"],
  [89, "1 ч назад"],
  [36 * 60, "2 дн назад"],
])("%s minutes ago: %s", (minutes, text) => {
  expect(lastActiveText(new Date(Date.now() - minutes * 60_000).toISOString())).toBe(text)
})
