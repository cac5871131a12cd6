/*
 * Checks the text helpers of the payment page on fixed inputs: the countdown, the recipient line
 * and the link back.
 */
import { expect, test } from "vitest"
import { destination, left, safeLink } from "./formats.ts"

test("what is left and where the money goes, in one line", () => {
  expect([90 * 60_000, 65_900, -1].map(left)).toEqual(["90:00", "1:05", "0:00"])
  expect(destination({ type: "sbp", bank: "Т-Банк", details: "+7 900 123", holder: "Вера П." })).toBe(
    "СБП Т-Банк · +7 900 123 · Вера П.",
  )
})

test("the way back leads to a shop or its app, never into a script", () => {
  expect(safeLink("shopapp://orders/1")).toBe("shopapp://orders/1")
  // The URL parser trims the space, drops the newline and lowercases the scheme, so the second
  // address is "javascript:" too.
  for (const address of ["javascript:alert(1)", " JAVA\nscript:alert(1)", "orders/1", "", undefined]) {
    expect(safeLink(address), address).toBeNull()
  }
})
