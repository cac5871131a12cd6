import type { P2pOrder, P2pOverview } from "@contract/p2p.ts"
import { expect, test } from "vitest"
import { hasP2pListing, p2pListingLine } from "./p2p-listing.ts"

const order = (status: P2pOrder["status"], text = ""): P2pOrder => ({ id: 7, status, last_message: { text } })
const listed = { listed: true, listing_hold: 1234.567 }
const frozen = "Объявление не заморожено — откройте и сохраните сумму"

test.each<[P2pOverview, string | null]>([
  [{}, null],
  [{ listing: { sell_left: "0" }, orders: [order("completed"), order("cancelled")] }, null],
  [{ listing: { sell_left: "12.5" } }, frozen],
  [{ orders: [order("completed"), order("paid")] }, "Сделка #7: идёт"],
  [{ listing: listed }, "Выставлено · заморожено 1 234,57 USDT VLM"],
  [{ listing: listed, orders: [order("disputed")] }, "Сделка #7: спор"],
  [{ listing: listed, orders: [order("awaiting_payment", "Жду")] }, "Сделка #7: Жду"],
])("%j reads %s", (overview, line) => {
  expect(hasP2pListing(overview)).toBe(line !== null)
  if (line) expect(p2pListingLine(overview).replace(/\s/g, " ")).toBe(line)
})
