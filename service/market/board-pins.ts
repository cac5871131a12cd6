import type { PinAuction } from "../../contract/board.ts"
import { DAY, serverTime } from "../base/clock.ts"
import { badInput, Failure } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { coins, type Held, MILLION, refund, spendHeld, take } from "../people/balances.ts"
import { placeOf } from "./board-catalog.ts"
import { type BoardListingRecord, boardListings } from "./board-records.ts"

interface PinRecord {
  /** The listing's. */
  id: number
  /** Top category. */
  parent: string
  /** Millionths a day. */
  bid: number
  /** All that was paid: the days that have passed are taken from it at the end. */
  held: Held
  /** Milliseconds. */
  since: number
  until: number
}

const SLOTS = 3
const LEAST_BID = 0.5 * MILLION
/** By so much a bid has to be higher than the one that it pushes out. */
const STEP = 0.1 * MILLION
const MOST_DAYS = 30

export const pinsTable = ({ state }: Pick<Service, "state">) => state.table<PinRecord>("board_pins")
const pinsIn = shared((app) => {
  const within = pinsTable(app).index((pin) => pin.parent)
  return (parent: string) => within(parent).sort((a, b) => b.bid - a.bid)
})

const leastBid = (pins: PinRecord[]) => (pins.length < SLOTS ? LEAST_BID : pins.at(-1)!.bid + STEP)

export function auctionIn(app: Service, parent: string): PinAuction {
  const pins = pinsIn(app)(parent)
  return {
    slots: SLOTS,
    full: pins.length >= SLOTS,
    min_bid_day: leastBid(pins) / MILLION,
    max_days: MOST_DAYS,
    active: pins.map(({ id, bid, until }) => ({
      id,
      title: boardListings(app).get(id)!.title,
      bid_day: bid / MILLION,
      until: serverTime(until),
    })),
  }
}

/** Its days that have not passed are paid back. */
export function endPin(app: Service, listingId: number) {
  const pin = pinsTable(app).get(listingId)
  if (!pin) return
  const { title, seller_id } = boardListings(app).get(listingId)!
  const days = Math.floor((Math.min(app.clock.now(), pin.until) - pin.since) / DAY)
  pinsTable(app).remove(listingId)
  const rest = spendHeld(pin.held, Math.min(pin.held.sum, pin.bid * days))
  refund(app, seller_id, rest, { type: "charge", note: `Возврат за закрепление «${title}»` })
}

export function pin(app: Service, listing: BoardListingRecord, bid: number, days: number) {
  const parent = placeOf(listing.category)!.parent.key
  const pins = pinsIn(app)(parent)
  if (!Number.isInteger(days) || days < 1 || days > MOST_DAYS) throw badInput(`Закрепить можно на 1–${MOST_DAYS} дней`)
  if (!(bid >= leastBid(pins))) {
    throw new Failure(409, `Ставка — от ${coins(leastBid(pins))} в день`, "BID_TOO_LOW")
  }
  const note = `Закрепление «${listing.title}»`
  const { held } = take(app, listing.seller_id, { sum: bid * days, type: "charge", note })
  const isPinned = pins.some(({ id }) => id === listing.id)
  const pushedOut = isPinned ? listing.id : pins.length >= SLOTS ? pins.at(-1)!.id : undefined
  if (pushedOut !== undefined) endPin(app, pushedOut)
  if (pushedOut !== undefined && !isPinned) {
    const { seller_id, title } = boardListings(app).get(pushedOut)!
    const text = `Объявление «${title}» больше не закреплено: ставку перебили. Неиспользованные дни вернулись на баланс.`
    tellPerson(app, seller_id, text)
  }
  const since = app.clock.now()
  pinsTable(app).put({ id: listing.id, parent, bid, held, since, until: since + days * DAY })
}

export function endOverduePins(app: Service) {
  for (const { id } of pinsTable(app).filter(({ until }) => until <= app.clock.now())) endPin(app, id)
}
