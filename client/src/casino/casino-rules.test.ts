/*
 * Checks the casino's calculations and text rules without drawing a page: levels by turnover, the
 * end of the month, launch addresses, the wheel's angle, and the search and naming of games. Most
 * checks run a row of inputs through one function and compare the whole list of answers, so a
 * failure shows by its position which input went wrong. The tests share no state and can run in
 * any order.
 */
import type { CasinoBonusState } from "@contract/casino.ts"
import { expect, test } from "vitest"
import { wheelRotation } from "./bonus/welcome-wheel.tsx"
import { parseCasinoHash } from "./context.tsx"
import { launchUrl, pendingText, rubRateOf, stakeCapOf } from "./frame/launch.ts"
import { gameTitleOf, popularGames, searchGames } from "./games.ts"
import { glueNumbers } from "./home/offers.ts"
import { countdownText, monthEndMoscow, ratingSettings } from "./rating/month.ts"
import { levelShare, statusOf, wholePercent } from "./status/levels.ts"

test("a turnover holds its level, and shows the way to the next", () => {
  // Takes unknown, since the row below also feeds in text and undefined; both have to land where a
  // turnover of zero does.
  const placeOf = (turnover: unknown) => {
    const { index, share, left } = statusOf(turnover)
    return [index, share, left]
  }
  // 99.5 is 0.995 of the way to 100, with 0.5 left. 29,999 lies on the stretch from 10,000 to
  // 30,000, so its share is 19,999 / 20,000 = 0.99995. From 50,000 on the last level is full and
  // nothing is left, however large the turnover.
  expect([0, 99.5, 100, 29_999, 50_000, 1e9, "x", undefined].map(placeOf)).toEqual([
    [0, 0, 100],
    [0, 0.995, 0.5],
    [1, 0, 900],
    [3, 0.99995, 1],
    [5, 1, 0],
    [5, 1, 0],
    [0, 0, 100],
    [0, 0, 100],
  ])
  // The index here is the level being reached: the step to level 3 runs from 1,000 to 10,000, and
  // 1,500 has covered 500 of its 9,000. Steps already passed are 1, later ones 0.
  expect([0, 1, 2, 3, 4, 5].map((index) => levelShare(index, 1500))).toEqual([1, 1, 1, 500 / 9000, 0, 0])
  // In floating point 0.29 * 100 falls just short of 29 and 0.57 * 100 just short of 57, so plain
  // rounding down would lose a percent. Yet 0.999 must stay at 99, as 100 means completed.
  expect([0.29, 0.57, 0.999, 1].map(wholePercent)).toEqual([29, 57, 99, 100])
})

test("the month ends at midnight in Moscow", () => {
  const endAt = (at: string) => new Date(monthEndMoscow(Date.parse(at))).toISOString()
  // Moscow is three hours ahead of UTC, so its midnight is 21:00 UTC. At 20:59 one minute of
  // January is left; at 21:00 it is already February there, and the next end is a month away.
  expect(endAt("2026-01-31T20:59:00Z")).toBe("2026-01-31T21:00:00.000Z")
  expect(endAt("2026-01-31T21:00:00Z")).toBe("2026-02-28T21:00:00.000Z")
  // In Moscow this is already the first of January, so the year has to turn as well.
  expect(endAt("2026-12-31T22:00:00Z")).toBe("2027-01-31T21:00:00.000Z")
  // 90,061,000 ms is a day, an hour, a minute and a second; once days are shown, the minutes are
  // dropped. Less than a minute still counts as "0 мин", and only zero brings the closing text.
  expect([90_061_000, 3_660_000, 59_999, 0].map(countdownText)).toEqual([
    ...["1 д 1 ч", "1 ч 1 мин", "0 мин", "подводим итоги"],
  ])
  // What a board leaves out is the default, not what the lobby says.
  expect(ratingSettings({ prizes: [1], places: 3 }, { min_turnover: 0 })).toEqual({
    prizes: [500, 300, 200],
    min_turnover: 0,
    places: 10,
  })
})

test("the game's page learns the rate and the largest stake", () => {
  // The page wants roubles per unit, so the rate is turned round: 1 / 0.0108 = 92.5926. An address
  // that already has a query is continued with "&".
  expect(launchUrl("/g?s=1", rubRateOf({ rates: { RUB: 0.0108 } }), 0)).toBe("/g?s=1&show=RUB&rate=92.5926")
  expect(launchUrl("/g", 0, 0.5)).toBe("/g?stake_max=0.5")
  // Zeros add no parameters, and an empty address stays empty even when there is a rate and a cap
  // to add.
  expect([launchUrl("/g", 0, 0), launchUrl("", 90, 1)]).toEqual(["/g", ""])
  const cap = (status: string, spins_left: number) =>
    stakeCapOf({ bonus: { status, spins_left, spin_value: 0.2 }, terms: { max_bet: 5 } } as CasinoBonusState)
  // While free spins remain the cap is the value of a spin, 0.2; after them it is the terms'
  // largest bet, 5. A bonus that isn't active, or none at all, gives 0, which means no cap.
  expect([cap("active", 3), cap("active", 0), cap("ready", 0), stakeCapOf({ bonus: null })]).toEqual([0.2, 5, 0, 0])
  const said = (winMinor: number, decimals: unknown, demo = false) => pendingText({ winMinor, decimals, demo }, "bonus")
  // 345 with two decimals is 3.45, and 600,000 with six is 0.6. Zero decimals are not taken
  // literally: 345 still reads as 3.45. No win gives an empty text.
  expect([said(345, 2), said(345, 0, true), said(600_000, 6), said(0, 2)]).toEqual([
    ...["3,45 бонусных USDT VLM", "3,45 демо", "0,6 бонусных USDT VLM", ""],
  ])
})

test("the wheel stops within the sector that was drawn", () => {
  expect(wheelRotation(0, 6, 0.5)).toBe(360 * 7)
  // The two ends of the random range, where the wheel stops farthest from the middle of a sector.
  for (const chance of [0, 0.999]) {
    for (let sector = 0; sector < 8; sector++) {
      // Undoes the rotation to find the angle that ended under the pointer; the second remainder
      // keeps it between 0 and 360.
      const under = (((360 * 8 - wheelRotation(sector, 8, chance)) % 360) + 360) % 360
      const off = Math.abs(under - sector * 45)
      // Angles wrap round, so 359 is one degree away from sector 0, not 359. The limit is 13.95
      // degrees, well inside the 22.5 from a sector's middle to its edge.
      expect(Math.min(off, 360 - off)).toBeLessThan(45 * 0.31)
    }
  }
})

test("games are found and named, addresses read, amounts kept on one line", () => {
  const games = [
    { id: "a", title: "Книга", tagline: "Тайны Пустыни", plays_7d: 1 },
    { id: "b", title: "Тигр", plays_7d: 5 },
    { id: "c", title: "Волк", plays_7d: 0 },
  ]
  // The word stands only in the tagline, in other letter case and with spaces around it.
  expect(searchGames(games, "  ПУСТЫНИ ").map(({ id }) => id)).toEqual(["a"])
  // A game without plays this week is left out, not put last.
  expect(popularGames(games).map(({ id }) => id)).toEqual(["b", "a"])
  // A key with the prefix is looked up among the games, and an unknown one shows its bare id.
  // "toString" makes sure that names inherited by every object aren't taken for titles.
  expect(["rgs:b", "rgs:gone", "mines", "toString"].map((key) => gameTitleOf(key, games))).toEqual([
    ...["Тигр", "gone", "Mines", "toString"],
  ])
  expect(["#/slots/fav", "slots/fav", "#/legal/terms?x=1", "", "#/"].map(parseCasinoHash)).toEqual([
    ["slots", "fav"],
    ["slots", "fav"],
    ["legal", "terms"],
    ["home", ""],
    ["home", ""],
  ])
  // Numbers are tied to their unit by no-break spaces, while "3 места" keeps its ordinary one.
  expect(glueNumbers("до 5 000 USDT VLM и 50 FS, 3 места")).toBe("до 5\u00a0000\u00a0USDT VLM и 50\u00a0FS, 3 места")
})
