import { expect, test } from "vitest"
import { checkTonAddress } from "./ton-address.ts"

const ADDRESS = "EQAREREREREREREREREREREREREREREREREREREREREREeYT"
const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-"

test("one wrong letter anywhere in an address is noticed", () => {
  expect(checkTonAddress(ADDRESS)).toBe("right")
  const wrong = [...ADDRESS].flatMap((right, at) =>
    at < 2
      ? []
      : [...LETTERS]
          .filter((letter) => letter !== right)
          .map((letter) => ADDRESS.slice(0, at) + letter + ADDRESS.slice(at + 1)),
  )
  expect(wrong).toHaveLength(2898)
  expect(wrong.filter((address) => checkTonAddress(address) !== "typo")).toEqual([])
})

test.each([
  [`0:${"1a".repeat(32)}`, "right"],
  [`-1:${"1A".repeat(32)}`, "right"],
  [ADDRESS.slice(0, -1), "none"],
  [ADDRESS.toLowerCase(), "none"],
  ["", "none"],
])("%s", (address, found) => expect(checkTonAddress(address)).toBe(found))
