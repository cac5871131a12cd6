import type { DealStatus } from "@contract/deals.ts"
import { fmtCoin, readSum } from "@/wallet/shared/money.ts"

interface StatusLook {
  label: string
  /** Colour of the chip with the status. */
  color?: "green" | "amber" | "red"
}

export const STATUS: Record<DealStatus, StatusLook> = {
  funded: { label: "Ожидает продавца", color: "amber" },
  accepted: { label: "В работе", color: "green" },
  delivered: { label: "Ожидает подтверждения", color: "amber" },
  released: { label: "Завершена", color: "green" },
  refunded: { label: "Возврат" },
  disputed: { label: "Спор", color: "red" },
  expired: { label: "Истекла" },
}

/** How many of the four steps are done. */
export const DEAL_PROGRESS: Record<DealStatus, number> = {
  funded: 1,
  accepted: 2,
  delivered: 3,
  disputed: 3,
  released: 4,
  refunded: 4,
  expired: 4,
}

/** Amounts have as many decimals as the fee: what is shown is what is paid. */
export const AMOUNT_DIGITS = 4
export const fmtDealAmount = (amount: number) => fmtCoin(amount, AMOUNT_DIGITS)
export const parseDealAmount = (text: string) => readSum(text) ?? 0

export const isActiveDeal = (status: string) => status === "funded" || status === "accepted" || status === "delivered"
