/*
 * Checks the query string that queryOf builds for the first page of the feed, with each case
 * naming just what differs from NO_FILTERS.
 */
import { expect, test } from "vitest"
import { type Filters, NO_FILTERS, queryOf } from "./feed-query.ts"

// Text of spaces alone adds no q, a child category takes the place of its top one, and an empty
// attribute is dropped.
test.each<[Partial<Filters>, string]>([
  [{ top: "accounts" }, "sort=new&page=0&category=accounts&in_stock=1"],
  [{ text: "  " }, "sort=new&page=0&in_stock=1"],
  [
    { text: " ключ 1+1 ", top: "software", child: "keys", kind: "instant", sort: "rating", inStock: false },
    "sort=rating&page=0&q=%D0%BA%D0%BB%D1%8E%D1%87+1%2B1&category=keys&kind=instant",
  ],
  [
    { child: "vps", attrs: { ram_min: "1,5", ram_max: "", own: "true" } },
    "sort=new&page=0&category=vps&in_stock=1&attr_ram_min=1%2C5&attr_own=true",
  ],
])("%o is asked for as %s", (filters, query) => {
  expect(queryOf({ ...NO_FILTERS, ...filters }, 0)).toBe(query)
})
