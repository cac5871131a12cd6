import type { P2PMessage, PayRequisites } from "../../contract/p2p.ts"
import type { PayOperator, PayOrder } from "../../contract/pay.ts"

/** Kopecks are shown where there are any. */
export function rub(amount: number): string {
  const digits = Math.round(amount * 100) % 100 ? 2 : 0
  return `${amount.toLocaleString("ru-RU", { minimumFractionDigits: digits, maximumFractionDigits: digits })} ₽`
}

/** "1500,00", as bank apps take it. */
export const plain = (amount: number) => amount.toFixed(2).replace(".", ",")

export const plainDetails = ({ type, details }: PayRequisites) =>
  type === "text" ? details : details.replace(/\s/g, "")

/** "29:05" */
export function left(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`
}

export const initial = ({ display_name, username }: PayOperator["user"]) =>
  [...(display_name || username || "?")][0]!.toUpperCase()

/** "Сбер, СБП · Т-Банк, Карта" */
export function waysToPay(banks: PayOperator["banks"]): string {
  const names = banks.map(({ type, bank }) =>
    type === "text" ? bank || "Реквизиты" : type === "sbp" ? ["СБП", bank].filter(Boolean).join(" · ") : "Карта",
  )
  return [...new Set(names)].join(", ")
}

/** Where the money has gone, in one line. */
export function destination({ type, bank, details, holder }: PayRequisites): string {
  const way = type === "text" ? bank && `${bank}: ` : type === "sbp" ? `СБП ${bank ?? ""} · ` : "карта "
  return [`${way || ""}${details}`, holder].filter(Boolean).join(" · ")
}

export const isClosed = ({ status }: PayOrder) =>
  status === "completed" || status === "cancelled" || status === "expired"

const PARTIES = ["customer", "operator", "merchant"]

/** First the two have to talk. */
export function offersInvite({ can, status, invite_after = 4 }: PayOrder, messages: P2PMessage[]): boolean {
  if (!can.invite || status === "disputed") return can.invite === true
  const said = messages.filter(({ sender }) => PARTIES.includes(sender))
  const ofRecipient = said.filter(({ sender }) => sender === "operator").length
  return said.length >= invite_after && ofRecipient > 0 && ofRecipient < said.length
}

/** Null: it would run as a script of this page. Other schemes than "https:" lead back into apps. */
export function safeLink(address: string | undefined): string | null {
  try {
    const { protocol, href } = new URL(address ?? "")
    return protocol === "javascript:" ? null : href
  } catch {
    return null
  }
}
