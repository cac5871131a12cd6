/*
 * Pins the Russian wording of the send time and the format for the browser's field, against a
 * faked clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { sendTimeLabel, toLocalInputValue } from "./send-time.ts"

beforeEach(() => {
  // Months count from zero, so this is 30 December 2026 at 18:59, with tomorrow still in the same
  // year.
  vi.useFakeTimers({ now: new Date(2026, 11, 30, 18, 59) })
})
afterEach(() => {
  vi.useRealTimers()
})

test("a time to come is named as people say it", () => {
  expect(sendTimeLabel(new Date(2026, 11, 30, 20, 5))).toBe("сегодня в 20:05")
  expect(sendTimeLabel(new Date(2026, 11, 31, 9, 0))).toBe("завтра в 09:00")
  expect(sendTimeLabel(new Date(2027, 11, 31, 9, 0))).toBe("31 декабря 2027 г. в 09:00")
  expect(toLocalInputValue(new Date(2027, 0, 2, 3, 4))).toBe("2027-01-02T03:04")
})
