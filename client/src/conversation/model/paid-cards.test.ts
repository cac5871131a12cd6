import type { WalletTx } from "@contract/wallet.ts"
import { expect, test } from "vitest"
import { chatMessage } from "../../../../tests/harness/chat-message.ts"
import { type MoneyMessage, unpaidCards } from "./paid-cards.ts"

const ANNA = 2

/** It stands for the transfer of that id. */
const card = (amount: number, tx_id: number, asset = "VLM") => {
  const meta = { client_id: `tx-${tx_id}` }
  return chatMessage({ id: 1, meta, payload: { t: "vlm", amount, asset, note: "", tx_id } }) as MoneyMessage
}

const tx = (id: number, amount: number, more: Partial<WalletTx> = {}): WalletTx => ({
  id: 100 + id,
  transfer_id: id,
  direction: "in",
  type: "transfer",
  counterparty: { id: ANNA, username: "anna", display_name: "Анна" },
  asset: "VLM",
  created_at: "2025-01-01 10:00:00",
  amount,
  ...more,
})

test.each<[name: string, card: MoneyMessage, transfers: WalletTx[], isPaid: boolean]>([
  ["paid", card(0.3, 4), [tx(4, 0.1 + 0.2)], true],
  ["invented", card(50_000, 4), [], false],
  ["another sum", card(50, 4), [tx(4, 5)], false],
  ["another transfer of that sum", card(5, 3), [tx(4, 5)], false],
  ["paid by somebody else", card(5, 4), [tx(4, 5, { counterparty: null })], false],
  ["real dollars", card(5, 4, "USDT"), [tx(4, 5)], false],
  ["told a second time", { ...card(5, 4), meta: { client_id: "another" } }, [tx(4, 5)], false],
])("%s", (_, card, transfers, isPaid) => expect(unpaidCards([card], transfers)).toEqual(isPaid ? [] : [1]))
