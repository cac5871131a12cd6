/*
 * Turns the filters of the feed and a page number into a URL query string. Sort and page go out
 * every time, while a filter without a value is left out.
 */
import type { ListingKind } from "@contract/board.ts"
import type { BoardSort } from "./board-texts.ts"

export interface Filters {
  text: string
  /** Keys of the chosen categories. */
  top: string
  child: string
  kind: ListingKind | ""
  sort: BoardSort
  inStock: boolean
  /** By field; the ends of a range are "<field>_min" and "<field>_max". */
  attrs: Record<string, string>
}

export const NO_FILTERS: Filters = {
  text: "",
  top: "",
  child: "",
  kind: "",
  sort: "new",
  inStock: true,
  attrs: {},
}

export function queryOf({ text, top, child, kind, sort, inStock, attrs }: Filters, page: number): string {
  const query = new URLSearchParams({ sort, page: String(page) })
  // An empty string is skipped, but "0" goes out. With `child` "a" and `top` "b" the category sent
  // is "a".
  const add = (name: string, value: string) => value && query.set(name, value)
  add("q", text.trim())
  add("category", child || top)
  add("kind", kind)
  add("in_stock", inStock ? "1" : "")
  for (const [key, value] of Object.entries(attrs)) add(`attr_${key}`, value)
  return query.toString()
}
