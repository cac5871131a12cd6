/*
 * Checks which preset times are offered around the evening cut-off and where the accepted range of
 * send times ends, with fixed clocks passed in so that the real time plays no part.
 */
import { expect, test } from "vitest"
import { isSendTime, presetTimes } from "./send-later-sheet.tsx"

test("times are offered while there is something left of them", () => {
  const titles = (hour: number, minute: number, soon = false) =>
    presetTimes(soon, new Date(2026, 5, 1, hour, minute)).map(([title]) => title)
  expect(titles(18, 59)).toEqual(["Через час", "Сегодня вечером", "Завтра утром", "Завтра вечером"])
  expect(titles(19, 0)).toEqual(["Через час", "Завтра утром", "Завтра вечером"])
  expect(titles(19, 0, true).slice(0, 3)).toEqual(["Через 20 минут", "Через час", "Через 3 часа"])

  const fits = (seconds: number) => isSendTime(new Date(seconds * 1000), 0)
  expect([20, 31, 364 * 86_400, 366 * 86_400].map(fits)).toEqual([false, true, true, false])
  // An empty date gives NaN, and both comparisons with NaN are false.
  expect(isSendTime(new Date(""))).toBe(false)
})
