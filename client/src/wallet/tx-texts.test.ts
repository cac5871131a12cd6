import type { WalletTx } from "@contract/wallet.ts"
import { expect, test } from "vitest"
import { txDetails, txIcon, txSum, txTitle } from "./tx-texts.ts"

const tx = (more: Partial<WalletTx>): WalletTx => ({
  id: 1,
  direction: "in",
  type: "deposit",
  amount: 10,
  asset: "VLM",
  created_at: "2025-01-01 10:00:00",
  ...more,
})
const anna = { id: 2, username: "anna", display_name: "Анна" }

test.each<[more: Partial<WalletTx>, title: string, details: string, icon: string, tone: string]>([
  [{ type: "transfer", counterparty: anna, note: "за чай" }, "От Анна", "за чай", "arrowDown", "in"],
  [{ type: "transfer", direction: "out" }, "Кому: пользователь", "Перевод", "arrowUp", "out"],
  [{ type: "transfer", status: "review" }, "От пользователя", "Перевод · на проверке", "arrowDown", "waiting"],
  [
    { type: "p2p_lock", direction: "out", meta: { listing: true } },
    "P2P: объявление",
    "P2P: заморожено",
    "exchange",
    "out",
  ],
  [{ type: "charge", meta: { listing: true } }, "P2P: объявление снято", "Оплата услуги", "arrowDown", "in"],
  [{ status: "cancelled" }, "Пополнение", "Пополнение · отменено", "arrowDown", "in"],
  [{ type: "escrow_hold", direction: "out" }, "Гарант: резерв", "Гарант: резерв", "shield", "out"],
  [{ type: "toString" as WalletTx["type"], status: "pending" }, "toString", "в обработке", "arrowDown", "waiting"],
])("%o", (more, title, details, name, tone) => {
  const entry = tx(more)
  expect([txTitle(entry), txDetails(entry), txIcon(entry)]).toEqual([title, details, { name, tone }])
})

test("sums, in the currency and in roubles", () => {
  const shown = (more: Partial<WalletTx>, view = {}) =>
    Object.values(txSum(tx(more), view))
      .join("|")
      .replaceAll("\u00a0", " ")
  expect([
    shown({ amount: 1234.567 }),
    shown({ direction: "out", fee: 0.5, asset: "USDT" }),
    shown({ meta: { rub: 99.5 } }, { inRub: true }),
    shown({ direction: "out", type: "charge", fee: 1 }, { inRub: true, rub: 80 }),
    shown({ type: "charge" }, { inRub: true }),
  ]).toEqual([
    "+1 234,57|USDT VLM|",
    "−10|USDT|комиссия 0,5",
    "+99,50 ₽||10 USDT VLM",
    "−≈800 ₽||10 USDT VLM",
    "+10|USDT VLM|",
  ])
})
