/*
 * Runs pairs of a listing and its orders through both functions. A null line means that no row is
 * due, and any other is the exact text expected.
 */
import type { P2POrder, P2POverview } from "@contract/p2p.ts"
import { expect, test } from "vitest"
import { hasP2pListing, p2pListingLine } from "./p2p-listing.ts"

const order = (status: P2POrder["status"], text = "") => ({ id: 7, status, last_message: { text } })
const listed = { listed: true, listing_hold: 1234.567 }
const frozen = "Объявление не заморожено — откройте и сохраните сумму"

test.each([
  [null, [], null],
  [{ sell_left: 0 }, [order("completed"), order("cancelled")], null],
  [{ sell_left: 12.5 }, [], frozen],
  [null, [order("completed"), order("paid")], "Сделка #7: идёт"],
  [listed, [], "Выставлено · заморожено 1 234,57 USDT VLM"],
  [listed, [order("disputed")], "Сделка #7: спор"],
  [listed, [order("awaiting_payment", "Жду")], "Сделка #7: Жду"],
])("%j with %j reads %s", (listing, orders, line) => {
  const overview = { listing, orders } as P2POverview
  expect(hasP2pListing(overview)).toBe(line !== null)
  // Whatever whitespace the number format puts between digits, such as a no-break space, becomes a
  // plain space before comparing.
  if (line) expect(p2pListingLine(overview).replace(/\s/g, " ")).toBe(line)
})
