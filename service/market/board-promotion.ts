import type { BoardListingReply, PinAuction } from "../../contract/board.ts"
import { DAY } from "../base/clock.ts"
import { Failure, notFound } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, MILLION, readAmount, take } from "../people/balances.ts"
import { BOARD_FEES, isTop } from "./board-catalog.ts"
import { LISTING } from "./board-editor.ts"
import { auctionIn, endOverduePins, pin, pinsTable } from "./board-pins.ts"
import { endPaidMonths, keepListing, MONTH } from "./board-publishing.ts"
import { type BoardListingRecord, boardListings, keepSeller, sellerOf } from "./board-records.ts"
import { listingFor, sellerFor } from "./board-views.ts"

/** What sellers pay for to be found. */
export function boardPromotion(app: Service) {
  const { http, clock } = app

  const charge = ({ user, body }: Call, price: number, note: string) => {
    checkPrice(price * MILLION, body.expected_price)
    take(app, user.id, { sum: price * MILLION, type: "charge", note })
  }

  const promote = (
    suffix: string,
    run: (listing: BoardListingRecord, call: Call) => void,
    hasEnded?: (reply: BoardListingReply) => boolean,
  ) => {
    const answer = (call: Call): BoardListingReply => {
      const listing = boardListings(app).get(Number(call.params.id))
      if (listing?.seller_id !== call.user.id) throw notFound("Объявление не найдено")
      if (listing.status !== "active") throw new Failure(409, "Объявление сейчас не опубликовано", "NOT_ACTIVE")
      run(listing, call)
      return { listing: listingFor(app, call.user.id, keepListing(app, listing)) }
    }
    http.post(`${LISTING}/${suffix}`, answer, { hasEnded })
  }
  promote("bump", (listing, call) => {
    charge(call, BOARD_FEES.bump_vlm, `Поднятие «${listing.title}»`)
    listing.bumped_until = app.clock.stamp(DAY)
  })
  promote("highlight", (listing, call) => {
    charge(call, BOARD_FEES.highlight_vlm, `Выделение «${listing.title}»`)
    listing.highlighted_until = clock.longer(listing.highlighted_until, 7 * DAY)
  })
  promote(
    "pin",
    (listing, { body }) => pin(app, listing, readAmount(body.bid_day), Number(body.days)),
    // Somebody has bid more since.
    ({ listing }) => !pinsTable(app).get(listing.id),
  )

  http.get("/api/board/pins/:parent", ({ params }): PinAuction => {
    if (!isTop(params.parent!)) throw notFound("Такой категории нет")
    return auctionIn(app, params.parent!)
  })

  http.post("/api/board/shop", (call) => {
    const { user, body } = call
    const seller = sellerOf(app, user.id)
    const title = textOf(body.title, "название", 60, false) || user.display_name
    const about = textOf(body.about, "текст о магазине", 600, false)
    charge(call, BOARD_FEES.shop_vlm_month, "Магазин на Доске на 30 дней")
    keepSeller(app, { ...seller, shop: { title, about, until: clock.longer(seller.shop?.until, MONTH) } })
    return { seller: sellerFor(app, user.id, user.id) }
  })

  clock.everySecond(() => {
    endOverduePins(app)
    endPaidMonths(app)
  })
}
