/*
 * Holds the rules of the listing form without any interface: saved listing to typed text, typed
 * text to request, and the checks between them. It also splits the typed goods into items and
 * takes the sent ones out again.
 */
import type { BoardListing, CategoryField, ListingAttrs, ListingKind, ListingRequest } from "@contract/board.ts"
import { readSum } from "@/wallet/shared/money.ts"
import { LEAST_PRICE } from "./least-price.ts"

/** The form as it is typed. */
export interface ListingForm {
  category: string
  attrs: ListingAttrs
  title: string
  description: string
  kind: ListingKind
  mode: "VLM" | "RUB"
  price: string
  stock: string
  unlimited: boolean
  hours: string
}

const START: ListingForm = {
  category: "",
  attrs: {},
  title: "",
  description: "",
  kind: "instant",
  mode: "VLM",
  price: "",
  stock: "",
  unlimited: false,
  hours: "24",
}

/**
 * Numbers become text as a seller types them: 1.5 turns into "1,5". A stock of null means
 * unlimited and leaves the count empty.
 */
export const formOf = (listing?: BoardListing): ListingForm =>
  listing
    ? {
        category: listing.category,
        attrs: listing.attrs,
        title: listing.title,
        description: listing.description,
        kind: listing.kind,
        mode: listing.fixed,
        price: String(listing.fixed_price).replace(".", ","),
        stock: listing.stock === null ? "" : String(listing.stock),
        unlimited: listing.stock === null,
        hours: String(listing.delivery_hours ?? 24),
      }
    : START

/**
 * A required toggle has to be on, since false counts as missing, just like an empty text.
 */
export const isFilled = (fields: CategoryField[], attrs: ListingAttrs) =>
  fields.every(({ key, required }) => !required || Boolean(attrs[key]))

export function canSave({ title, price, mode }: ListingForm): boolean {
  return title.trim().length >= 3 && (readSum(price) ?? 0) >= LEAST_PRICE[mode]
}

/** `hasStock`: false when nobody has touched it. What was sold meanwhile would be for sale again. */
export function requestOf(form: ListingForm, hasStock: boolean): ListingRequest {
  // An undefined stock says nothing about it, null means unlimited, and an empty field counts as
  // 0. Hours of "" or "0" become 24.
  const { category, title, description, price, mode, kind, unlimited, stock, hours, attrs } = form
  return {
    category,
    title: title.trim(),
    description: description.trim(),
    price: readSum(price) ?? 0,
    currency_mode: mode,
    kind,
    stock: kind === "instant" || !hasStock ? undefined : unlimited ? null : Number(stock),
    delivery_hours: Number(hours) || 24,
    attrs,
  }
}

const linesOf = (text: string) => text.split("\n").map((line) => line.trim())

export const itemsIn = (text: string) => linesOf(text).filter(Boolean)

/** What is left of the typed text without the items that were sent. */
export function withoutItems(text: string, sent: string[]): string {
  // A copy, because each match is struck off: one sent item removes one line, and the caller's
  // list stays whole.
  const gone = [...sent]
  const isNew = (line: string) => {
    const at = gone.indexOf(line.trim())
    if (at < 0) return true
    gone.splice(at, 1)
    return false
  }
  return text.split("\n").filter(isNew).join("\n").trimStart()
}
