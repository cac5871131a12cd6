import type { Service } from "../base/service.ts"
import { placeOf } from "./board-catalog.ts"
import { numberIn } from "./board-editor.ts"
import { pinsTable } from "./board-pins.ts"
import { priceOf } from "./board-prices.ts"
import { type BoardListingRecord, isPast } from "./board-records.ts"
import { ratingOf, salesOf } from "./board-views.ts"

type Query = Record<string, string>

const FILTER = /^attr_(.+?)(_min|_max)?$/

/** "attr_ram_min=4": numbers are compared, texts are searched, everything else has to be the same. */
function fits({ category, attrs }: BoardListingRecord, name: string, wanted: string): boolean {
  const [, key = "", limit] = FILTER.exec(name) ?? []
  const field = placeOf(category)?.child.fields.find((known) => known.key === key)
  const value = attrs[key]
  if (!field || value === undefined) return false
  if (limit === "_min") return numberIn(value) >= numberIn(wanted)
  if (limit === "_max") return numberIn(value) <= numberIn(wanted)
  if (field.type === "text") return String(value).toLowerCase().includes(wanted.trim().toLowerCase())
  return String(value) === wanted
}

function matches(listing: BoardListingRecord, query: Query): boolean {
  const { parent, child } = placeOf(listing.category)!
  if (query.category && query.category !== parent.key && query.category !== child.key) return false
  if (query.kind && query.kind !== listing.kind) return false
  if (query.in_stock === "1" && listing.status !== "active") return false
  const words = (query.q ?? "").toLowerCase().split(/\s+/).filter(Boolean)
  const text = `${listing.title}\n${listing.description}\n${child.title}`.toLowerCase()
  if (!words.every((word) => text.includes(word))) return false
  return Object.entries(query).every(([name, wanted]) => !name.startsWith("attr_") || fits(listing, name, wanted))
}

/** What the query asks for, in its order. */
export function feedOf(app: Service, listings: BoardListingRecord[], query: Query): BoardListingRecord[] {
  /** Higher numbers come first; what is equal stays newest first. */
  const weights: Record<string, (listing: BoardListingRecord) => number> = {
    new: ({ id, bumped_until }) => pinsTable(app).get(id)?.bid ?? (isPast(app, bumped_until) ? -1 : 0),
    price_asc: (listing) => -priceOf(listing),
    price_desc: priceOf,
    popular: (listing) => salesOf(app, listing) * 10 + listing.viewers.length,
    rating: (listing) => ratingOf(app, listing.seller_id) ?? 0,
  }
  const weigh = Object.hasOwn(weights, query.sort ?? "") ? weights[query.sort!]! : weights.new!
  const timeOf = ({ bumped_until, published_at }: BoardListingRecord) =>
    weigh === weights.new && !isPast(app, bumped_until) ? bumped_until! : (published_at ?? "")
  return listings
    .filter((listing) => matches(listing, query))
    .map((listing) => ({ listing, weight: weigh(listing), time: timeOf(listing) }))
    .sort((a, b) => {
      if (a.weight !== b.weight) return b.weight - a.weight
      return b.time.localeCompare(a.time) || b.listing.id - a.listing.id
    })
    .map(({ listing }) => listing)
}
