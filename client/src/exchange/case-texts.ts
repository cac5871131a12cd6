import type { CaseDecision, P2PCaseInfo, PayRequisites } from "@contract/p2p.ts"
import { formatDay } from "@/core/base/dates.ts"
import type { ConfirmQuestion } from "@/core/ui/dialogs.tsx"
import { fmtCoin, fromMillionths, millionths } from "@/wallet/shared/money.ts"

/** "сегодня", "с 5 марта" */
export function accountAge(since: string | undefined): string {
  const day = formatDay(since)
  return day && (/\d/.test(day) ? `с ${day}` : day.toLowerCase())
}

export function requisitesBank({ type, bank }: Partial<PayRequisites>): string {
  if (type === "sbp") return ` · СБП ${bank ?? ""}`
  if (!type) return ""
  return type === "text" && bank ? ` · ${bank}` : " · карта"
}

type Order = P2PCaseInfo["order"]

/** The coins that a decision is about. A shop's order is paid whole or not at all. */
export const atStake = ({ kind, frozen, amount_usdt }: Order) => (kind === "proc" ? amount_usdt : frozen || amount_usdt)

/** Half of what is frozen, never more than there is; the rest is the seller's. Null where it can't be shared. */
export function halvesOf({ kind, frozen }: Order): { buyer: number; seller: number } | null {
  if (kind !== "buy" || !(frozen > 0)) return null
  const half = Math.floor(millionths(frozen) / 2)
  return { buyer: fromMillionths(half), seller: fromMillionths(millionths(frozen) - half) }
}

/** What a moderator confirms before the coins move. */
export function decisionQuestion(order: Order, decision: Omit<CaseDecision, "note" | "frozen">): ConfirmQuestion {
  const coins = fmtCoin(atStake(order))
  const halves = halvesOf(order)
  const [title, text] = {
    release: [
      "Решить в пользу покупателя?",
      `${coins} уйдут ${order.kind === "proc" ? "магазину (оплата заказа проведена)" : "покупателю"}. Продавец остаётся без монет по этой сделке.`,
    ],
    cancel: ["Решить в пользу продавца?", `${coins} вернутся продавцу. Покупатель ничего не получит.`],
    split: ["Решить 50 на 50?", `Покупателю ${fmtCoin(halves?.buyer)}, продавцу вернётся ${fmtCoin(halves?.seller)}.`],
  }[decision.action]
  const more = [
    decision.suspend_operator && " Продавец будет отключён от P2P.",
    decision.block_customer && " Покупатель будет заблокирован в P2P.",
    " Отменить нельзя.",
  ]
  return {
    title,
    text: text + more.filter(Boolean).join(""),
    confirmLabel: "Решить",
    danger: decision.action !== "release",
  }
}
