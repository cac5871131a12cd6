/*
 * Checks how hashes turn into pages and how a bonus is spread over the rows of the wallet.
 */
import type { AsideWinnings, CasinoBonus } from "@contract/casino.ts"
import { expect, test } from "vitest"
import { partsOf } from "./money-parts.ts"
import { readRoute } from "./use-hash-route.ts"

// "tables" and "top" are aliases. An unknown page loses its sub-path as well. "constructor" finds
// an inherited member in the alias table, which is no page name and so ends at home.
test.each([
  ["", "home", ""],
  ["#/", "home", ""],
  ["#/slots/new", "slots", "new"],
  ["#/tables", "crash", ""],
  ["#/top", "tournaments", ""],
  ["#/legal/privacy", "legal", "privacy"],
  ["#/cashier/x", "home", ""],
  ["#/constructor", "home", ""],
])("%j leads to %s/%s", (hash, ...route) => expect(readRoute(hash)).toEqual(route))

test("a bonus counts where its money lies", () => {
  const bonus = { source: "deposit", balance: 12, wagered: 1, wager_need: 60, spins_left: 7 } as CasinoBonus
  // A need of 0 checks that the percentage avoids dividing by zero.
  const aside = { won: 4, done: 1, need: 0 } as AsideWinnings
  const sums = (state: Parameters<typeof partsOf>[1]) => partsOf(25, state).map(({ sum }) => sum)
  expect(sums({ bonus })).toEqual([25, 12, 0])
  expect(partsOf(25, { bonus })[1]!.note).toBe("отыграно 1 из 60")
  // The same 12 moves from the second row to the third.
  const welcome = { ...bonus, source: "welcome" as const }
  expect(sums({ bonus: welcome })).toEqual([25, 0, 12])
  expect(partsOf(25, { bonus: welcome })[2]!.note).toContain("осталось 7")
  expect(sums({ bonus, aside })).toEqual([25, 12, 4])
  expect(partsOf(25, { aside })[2]!.note).toContain("· 0%")
  // Not loaded yet, and failed.
  expect([sums(undefined), sums(null)]).toEqual([
    [25, null, null],
    [25, 0, 0],
  ])
})
