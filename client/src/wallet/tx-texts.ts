import type { WalletTx } from "@contract/wallet.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { fmtRub, fmtRubExact, fmtVlm, unitOf } from "./shared/money.ts"
import type { TxTone } from "./tx-icon.tsx"
import { TX_TYPES } from "./tx-types.ts"

/** Types that this client doesn't know yet have no label. */
const labelOf = ({ type }: WalletTx): string | undefined => (Object.hasOwn(TX_TYPES, type) ? TX_TYPES[type] : undefined)

const isWaiting = ({ status }: WalletTx) => status === "review" || status === "pending"

export function txTitle(tx: WalletTx): string {
  const incoming = tx.direction === "in"
  const name = tx.counterparty?.display_name
  if (tx.meta?.listing) return incoming ? "P2P: объявление снято" : "P2P: объявление"
  if (tx.type === "transfer") return incoming ? `От ${name || "пользователя"}` : `Кому: ${name || "пользователь"}`
  return labelOf(tx) ?? tx.type
}

const ICONS: [start: string, icon: IconName][] = [
  ["deposit", "arrowDown"],
  ["withdraw", "arrowUp"],
  ["escrow", "shield"],
  ["p2p", "exchange"],
  ["casino", "dice"],
]

export function txIcon(tx: WalletTx): { name: IconName; tone: TxTone } {
  const direction = tx.direction === "in" ? "in" : "out"
  const name = ICONS.find(([start]) => tx.type.startsWith(start))?.[1]
  return {
    name: name ?? (direction === "in" ? "arrowDown" : "arrowUp"),
    tone: isWaiting(tx) ? "waiting" : direction,
  }
}

const STATES: Record<string, string> = {
  review: "на проверке",
  pending: "в обработке",
  failed: "отменено",
  cancelled: "отменено",
}

/** What it was for and how it stands. */
export const txDetails = (tx: WalletTx): string =>
  [tx.note || labelOf(tx), STATES[tx.status ?? ""]].filter(Boolean).join(" · ")

interface TxSum {
  sum: string
  unit: string
  small?: string
}

/** `rub`: roubles for one USDT. Without one only what was paid in roubles is shown in them. */
export function txSum(tx: WalletTx, { inRub = false, rub }: { inRub?: boolean; rub?: number | null }): TxSum {
  const sign = tx.direction === "in" ? "+" : "−"
  const paid = tx.type === "deposit" ? tx.meta?.rub : undefined
  const unit = unitOf(tx.asset)
  const sum = fmtVlm(tx.amount)
  if (inRub && (rub || paid)) {
    const roubles = paid ? fmtRubExact(paid) : `≈${fmtRub(tx.amount * rub!)}`
    return { sum: sign + roubles, unit: "", small: `${sum} ${unit}` }
  }
  return { sum: sign + sum, unit, small: tx.fee ? `комиссия ${fmtVlm(tx.fee)}` : undefined }
}
