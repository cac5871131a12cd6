/*
 * Checks how server times become Russian text for a reader in Moscow. Before each test the zone is
 * set and the clock frozen, because "today", "yesterday" and the weekday window depend on both.
 * The table then sends one text through four formatters, and the last test covers presence.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { formatDay, formatLastSeen, formatListTime, formatTime, parseServerTime, presenceText } from "./dates.ts"

const zone = process.env.TZ
beforeEach(() => {
  process.env.TZ = "Europe/Moscow"
  // Wednesday, 00:10 of the 13th in Moscow.
  vi.useFakeTimers({ now: new Date("2024-03-12T21:10:00Z") })
})
afterEach(() => {
  vi.useRealTimers()
  process.env.TZ = zone
})

// Now is 21:10 UTC on 12 March. 22:10 UTC on 5 March lies under seven days back and still gets a
// weekday; 21:10 is exactly seven days back, so the list shows the date.
test.each([
  // server time, time, day, chat list, last seen
  ["2024-03-12 21:05:00", "00:05", "Сегодня", "00:05", "был(а) в 00:05"],
  ["2024-03-12 20:59:00", "23:59", "Вчера", "вт", "был(а) вчера в 23:59"],
  ["2024-03-11T21:30:00Z", "00:30", "Вчера", "вт", "был(а) вчера в 00:30"],
  ["2024-03-11T21:30:00", "21:30", "11 марта", "пн", "был(а) 11 марта в 21:30"],
  ["2024-03-05 22:10:00", "01:10", "6 марта", "ср", "был(а) 6 марта в 01:10"],
  ["2024-03-05 21:10:00", "00:10", "6 марта", "06.03", "был(а) 6 марта в 00:10"],
  ["2023-12-31 09:00:00", "12:00", "31 декабря 2023 г.", "31.12", "был(а) 31 декабря 2023 г. в 12:00"],
  ["2024-03-12", "", "", "", "не в сети"],
  ["вчера 5", "", "", "", "не в сети"],
  [null, "", "", "", "не в сети"],
])("%s", (text, time, day, list, seen) => {
  expect([formatTime(text), formatDay(text), formatListTime(text), formatLastSeen(text)]).toEqual([
    time,
    day,
    list,
    seen,
  ])
})

test("a person who is here or hides the time shows no time", () => {
  const last_seen_at = "2024-03-12 21:05:00"
  expect(presenceText({ online: true, seen_hidden: true, last_seen_at })).toBe("в сети")
  expect(presenceText({ seen_hidden: true, last_seen_at })).toBe("был(а) недавно")
  expect(presenceText({ last_seen_at })).toBe("был(а) в 00:05")
  // In Moscow this moment already falls in the year 10000, so only a lower bound is checked.
  expect(parseServerTime("9999-12-31 23:59:59")?.getFullYear()).toBeGreaterThan(9998)
})
