import { LEAST_PRICE } from "../../client/src/services/board/least-price.ts"
import type {
  BoardListingReply,
  ListingAttrs,
  ListingKind,
  ListingRequest,
  StockAddedReply,
  StockReply,
} from "../../contract/board.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import { photoLimit, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { MILLION, readAmount } from "../people/balances.ts"
import { type Place, placeOf } from "./board-catalog.ts"
import { inCents } from "./board-prices.ts"
import { check, keepListing, publish, setStatus } from "./board-publishing.ts"
import {
  addItems,
  type BoardListingRecord,
  boardIndexes,
  boardListings,
  dropItem,
  isUnsold,
  stockOf,
} from "./board-records.ts"
import { listingFor } from "./board-views.ts"

export const LISTING = "/api/board/listings/:id{[0-9]+}"
const KINDS: ListingKind[] = ["instant", "manual", "service"]
const MOST_PHOTOS = 4
const PHOTO_MB = 4
const MB = 1024 * 1024
const MOST_ITEMS = 1000
const LONGEST_ITEM = 1000
const MOST_STOCK = 1_000_000
const MOST_HOURS = 30 * 24

export const numberIn = (text: unknown) => Number(String(text).replace(",", "."))

function attrsOf({ child }: Place, value: unknown): ListingAttrs {
  const given = (value ?? {}) as Record<string, unknown>
  const attrs: ListingAttrs = {}
  for (const { key, label, type, required, options } of child.fields) {
    const own = Object.hasOwn(given, key) ? given[key] : undefined
    const entered = type === "bool" ? own === true : textOf(own, label, 200, false)
    if (required && !entered) throw badInput(`Заполните поле «${label}»`)
    if (!entered) continue
    if (type === "number" && !(numberIn(entered) >= 0)) throw badInput(`«${label}» — это число`)
    if (type === "select" && !options?.includes(String(entered))) throw badInput(`Выберите «${label}» из списка`)
    attrs[key] = entered
  }
  return attrs
}

function stockIn(value: unknown): number | null {
  if (value === null) return null
  if (!Number.isInteger(value) || Number(value) < 0 || Number(value) > MOST_STOCK) throw badInput("Неверное наличие")
  return Number(value)
}

/** All that the form holds; what a listing is sold as stays. */
function fieldsOf(body: Partial<ListingRequest>, kind: ListingKind) {
  const place = placeOf(body.category)
  if (!place) throw badInput("Выберите категорию")
  const title = textOf(body.title, "заголовок", 120)
  if (title.length < 3) throw badInput("Заголовок — от 3 символов")
  const fixed: "VLM" | "RUB" = body.currency_mode === "RUB" ? "RUB" : "VLM"
  const sum = inCents(readAmount(body.price))
  const least = LEAST_PRICE[fixed]
  if (!(sum >= least * MILLION)) throw badInput(`Цена — от ${least} ${fixed === "RUB" ? "₽" : "USDT VLM"}`)
  const hours = Number(body.delivery_hours) || 24
  if (!Number.isInteger(hours) || hours < 1 || hours > MOST_HOURS) throw badInput("Неверный срок выдачи")
  return {
    title,
    fixed,
    kind,
    category: place.child.key,
    description: textOf(body.description, "описание", 4000, false),
    fixed_sum: sum,
    delivery_hours: hours,
    attrs: attrsOf(place, body.attrs),
  }
}

/** What a seller does with listings: writing them, their stock and photos, and whether they are in the feed. */
export function boardEditor(app: Service) {
  const { http, state } = app
  const { itemsOf } = boardIndexes(app)

  const own = ({ user, params }: Pick<Call, "user" | "params">): BoardListingRecord => {
    const listing = boardListings(app).get(Number(params.id))
    if (listing?.seller_id !== user.id) throw notFound("Объявление не найдено")
    return listing
  }
  const ownOpen = (call: Pick<Call, "user" | "params">): BoardListingRecord => {
    const listing = own(call)
    if (listing.status === "removed") throw new Failure(409, "Это объявление снято", "REMOVED")
    return listing
  }
  const reply = (listing: BoardListingRecord): BoardListingReply => ({
    listing: listingFor(app, listing.seller_id, listing),
  })

  http.post(
    "/api/board/listings",
    ({ user, body }) => {
      const kind = KINDS.find((known) => known === body.kind)
      if (!kind) throw badInput("Выберите тип выдачи")
      const fields = fieldsOf(body, kind)
      const stock = kind === "instant" ? null : stockIn(body.stock)
      const id = state.nextId("board_listings")
      const start = { seller_id: user.id, status: "draft" as const, photos: [], viewers: [] }
      return reply(keepListing(app, { ...start, ...fields, id, stock }))
    },
    { hasEnded: ({ listing }: BoardListingReply) => boardListings(app).get(listing.id)?.status === "removed" },
  )

  http.patch(LISTING, (call) => {
    const listing = ownOpen(call)
    const { stock }: Partial<ListingRequest> = call.body
    const fields = fieldsOf(call.body, listing.kind)
    const next = listing.kind === "instant" || stock === undefined ? listing.stock : stockIn(stock)
    Object.assign(listing, fields, { stock: next })
    // What others can see is checked again at once; anything else, when it is published.
    if (listing.status !== "draft" && listing.status !== "paused") {
      const verdict = check(app, listing)
      // Sold out, a listing holds no place in the feed: to be published again it takes the usual way.
      if (verdict === "review") setStatus(app, listing, listing.status === "sold_out" ? "paused" : "review")
    }
    return reply(keepListing(app, listing))
  })

  http.post(
    `${LISTING}/publish`,
    (call) => {
      const listing = own(call)
      publish(app, listing, call.body.expected_price)
      return reply(listing)
    },
    { hasEnded: ({ listing }: BoardListingReply) => boardListings(app).get(listing.id)?.status !== listing.status },
  )
  http.post(`${LISTING}/pause`, (call) => {
    const listing = ownOpen(call)
    if (listing.status !== "draft") setStatus(app, listing, "paused")
    return reply(keepListing(app, listing))
  })
  http.delete(LISTING, (call) => {
    const listing = own(call)
    setStatus(app, listing, "removed")
    return reply(keepListing(app, listing))
  })

  http.get(`${LISTING}/secrets`, (call): StockReply => {
    const items = itemsOf(own(call).id)
    return {
      secrets: items.map(({ id, preview, order_id }) => ({ id, preview, order_id, sold: !isUnsold({ order_id }) })),
    }
  })
  http.post(
    `${LISTING}/secrets`,
    (call): StockAddedReply => {
      const listing = ownOpen(call)
      if (listing.kind !== "instant") throw badInput("Склад есть только у мгновенной выдачи")
      const { secrets } = call.body
      const texts = Array.isArray(secrets) ? secrets.map((item) => textOf(item, "товар", LONGEST_ITEM)) : []
      if (texts.length === 0) throw badInput("Введите товары")
      if (itemsOf(listing.id).filter(isUnsold).length + texts.length > MOST_ITEMS) {
        throw badInput(`На складе помещается ${MOST_ITEMS} товаров`)
      }
      const added = addItems(app, listing.id, texts)
      keepListing(app, listing)
      return { added, stock: stockOf(app, listing)! }
    },
    // Passwords leave no hash behind. A repeated request has a key of its own.
    { secret: ["secrets"], limit: 2 * MB },
  )
  http.delete(`${LISTING}/secrets/:item{[0-9]+}`, (call) => {
    const listing = own(call)
    const item = itemsOf(listing.id).find(({ id }) => id === Number(call.params.item))
    if (item && !isUnsold(item)) throw new Failure(409, "Этот товар уже продан", "SOLD")
    if (item) dropItem(app, item.id)
    keepListing(app, listing)
  })

  http.post(
    `${LISTING}/photo`,
    async (call) => {
      const bytes = await readPhoto(call.form?.get("photo"), PHOTO_MB)
      const listing = ownOpen(call)
      if (listing.photos.length >= MOST_PHOTOS) throw badInput(`Не больше ${MOST_PHOTOS} фото`)
      listing.photos = [...listing.photos, fileUrl(keepFile(state, bytes))]
      return reply(keepListing(app, listing))
    },
    {
      limit: photoLimit(PHOTO_MB),
      hasEnded: ({ listing: { id, photos } }: BoardListingReply) =>
        boardListings(app).get(id)?.photos.includes(photos.at(-1)!) === false,
    },
  )
  http.delete(`${LISTING}/photo`, (call) => {
    const listing = ownOpen(call)
    const url = listing.photos.find((photo) => photo === call.body.url)
    listing.photos = listing.photos.filter((photo) => photo !== url)
    dropFile(state, url)
    return reply(keepListing(app, listing))
  })
}
