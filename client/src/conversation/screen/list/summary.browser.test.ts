/*
 * Checks which unread texts are picked for a summary, and how they are cut.
 */
import { expect, test } from "vitest"
import { itemsToSummarize } from "./summary.ts"

const items = (count: number, length: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `Ю${index}`, text: "я".repeat(length) }))

test("the newest unread texts are retold, as many as fit", () => {
  // Fifteen texts of 400 characters make exactly 6000, so the sixteenth from the end is left out.
  expect(itemsToSummarize(items(30, 400)).map(({ name }) => name)).toEqual(
    items(30, 400)
      .slice(15)
      .map(({ name }) => name),
  )
  expect(itemsToSummarize(items(1, 7000))[0]!.text).toHaveLength(1500)
  expect(itemsToSummarize([{ name: "Анна", text: " " }])).toEqual([])
})
