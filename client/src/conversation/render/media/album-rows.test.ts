import { expect, test } from "vitest"
import { albumRows } from "./album-rows.ts"

test("no part of an album stands alone, but one of one", () => {
  const rows = Array.from({ length: 11 }, (_, count) => albumRows(count).join(""))
  expect(rows).toEqual(["", "1", "2", "3", "22", "23", "33", "223", "233", "333", "2233"])
})
