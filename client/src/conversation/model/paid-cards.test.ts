import type { WalletTx } from "@contract/wallet.ts"
import { expect, test } from "vitest"
import { chatMessage } from "../../../../tests/harness/chat-message.ts"
import { cardsSince, type MoneyMessage, receivedCards, unpaidCards } from "./paid-cards.ts"

const ANNA = 2
const ME = 1
const at = (minute: number) => `2025-01-01 10:${String(minute).padStart(2, "0")}:00`

/** It names the transfer of that minute. */
const card = (id: number, minute: number, amount: number, tx_id: number, asset = "VLM") =>
  chatMessage({ id, created_at: at(minute), payload: { t: "vlm", amount, asset, note: "", tx_id } }) as MoneyMessage

const tx = (minute: number, amount: number, more: Partial<WalletTx> = {}): WalletTx => ({
  id: 100 + minute,
  transfer_id: minute,
  direction: "in",
  type: "transfer",
  counterparty: { id: ANNA, username: "anna", display_name: "Анна" },
  asset: "VLM",
  created_at: at(minute),
  amount,
  ...more,
})

test.each<[name: string, cards: MoneyMessage[], transfers: WalletTx[], unpaid: number[]]>([
  ["paid", [card(1, 5, 0.3, 5)], [tx(5, 0.1 + 0.2)], []],
  ["invented", [card(1, 5, 50_000, 4)], [], [1]],
  ["another sum", [card(1, 5, 50, 4)], [tx(4, 5)], [1]],
  ["another transfer of that sum", [card(1, 5, 5, 3)], [tx(4, 5)], [1]],
  ["paid by somebody else", [card(1, 5, 5, 4)], [tx(4, 5, { counterparty: null })], [1]],
  ["real dollars", [card(1, 5, 5, 4, "USDT")], [tx(4, 5)], [1]],
  ["told before it was paid", [card(1, 5, 5, 6)], [tx(6, 5)], [1]],
  ["one payment, told twice", [card(1, 5, 5, 4), card(2, 9, 5, 4)], [tx(4, 5)], [2]],
  ["each has its own", [card(1, 5, 5, 4), card(2, 9, 5, 8)], [tx(8, 5), tx(4, 5)], []],
])("%s", (_, cards, transfers, unpaid) => expect(unpaidCards(cards, transfers, 0)).toEqual(unpaid))

test("a payment whose own card isn't loaded stands for no other one", () => {
  const messages = [chatMessage({ created_at: at(40) }), card(2, 50, 5, 10), { ...card(3, 51, 5, 11), sender_id: ME }]
  const cards = receivedCards(messages, ME)
  expect(unpaidCards(cards, [tx(10, 5)], cardsSince(messages, true))).toEqual([2])
  expect(unpaidCards(cards, [tx(10, 5)], cardsSince(messages, false))).toEqual([])
  const later = [card(2, 50, 5, 35)]
  expect(unpaidCards(later, [tx(35, 5)], cardsSince(messages, true))).toEqual([])
})
