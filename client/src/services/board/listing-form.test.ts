/*
 * Checks the rules between the typed form and the request: the least title and price, when stock
 * is sent, and how typed goods are split into items and cleared after sending.
 */
import { expect, test } from "vitest"
import { canSave, formOf, itemsIn, type ListingForm, requestOf, withoutItems } from "./listing-form.ts"

const form = (more: Partial<ListingForm>): ListingForm => ({ ...formOf(), title: "Ключ", price: "5", ...more })

// " Ёж " has two letters once trimmed, one too few. 9 and 10 stand on either side of the least
// price in roubles.
test.each<[Partial<ListingForm>, boolean]>([
  [{ title: " Ёж " }, false],
  [{ price: "0,5" }, false],
  [{ price: "1" }, true],
  [{ price: "9", mode: "RUB" }, false],
  [{ price: "10", mode: "RUB" }, true],
  [{ price: "1,5,5" }, false],
])("%o can be saved: %s", (more, result) => expect(canSave(form(more))).toBe(result))

test("stock goes out only where it counts, and for an old listing only when it was changed", () => {
  const stockOf = (more: Partial<ListingForm>, hasStock = true) => requestOf(form(more), hasStock).stock
  expect(stockOf({ kind: "instant", stock: "5" })).toBeUndefined()
  expect(stockOf({ kind: "manual", unlimited: true })).toBeNull()
  expect(stockOf({ kind: "manual" })).toBe(0)
  expect(stockOf({ kind: "manual", stock: "7" }, false)).toBeUndefined()
  expect(requestOf(form({ price: "1,5", hours: "0" }), true)).toMatchObject({ price: 1.5, delivery_hours: 24 })
})

// Two lines "a:1" are two units: sending one of them takes away the first and leaves the second.
test("each line is a unit of stock; what is typed while they travel stays", () => {
  expect(itemsIn(" a:1 \n\n b:2\n")).toEqual(["a:1", "b:2"])
  expect(itemsIn(" \n ")).toEqual([])
  expect(withoutItems("a:1\nb:2\na:1\nc", ["a:1", "b:2"])).toBe("a:1\nc")
})
