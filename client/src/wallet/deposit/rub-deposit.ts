import type { CardStage, RubDeposit } from "@contract/deposits.ts"
import type { RubMethod } from "@contract/wallet.ts"
import { capitalized } from "@/core/base/format.ts"
import { fmtCoin, fmtRubExact } from "../shared/money.ts"

export const CARD = "cardpay"

/** What the service says in lower case, as a sentence of its own. */
export const sentence = (text: string) => capitalized(text) + (/[.!]$/.test(text) ? "" : ".")

/** A request can be of a method that is no longer offered. */
export const methodOrFallback = (methods: RubMethod[], key: string): RubMethod =>
  methods.find((method) => method.key === key) ?? {
    key,
    title: key === CARD ? "Картой" : "Пополнение по СБП",
    phone: key !== CARD && key !== "rfnspk",
  }

export const methodLabel = ({ key, title }: RubMethod) => (key === CARD ? "Картой" : title)

export const isDepositActive = ({ status }: RubDeposit) => status === "created" || status === "pending"

export const arrivedText = ({ credited }: RubDeposit) => `Зачислено +${fmtCoin(credited)}`

/** "от 1 000 ₽ до 50 000 ₽" */
export const limitsText = ({ min_rub, max_rub }: Pick<RubMethod, "min_rub" | "max_rub">) =>
  min_rub ? `от ${fmtRubExact(min_rub)}${max_rub ? ` до ${fmtRubExact(max_rub)}` : ""}` : ""

const STAGES: Record<CardStage, string> = {
  CARD_AWAITING: "Ждёт ввода карты",
  CARD_QUEUED: "Готовим оплату…",
  CARD_EXCHANGE: "Готовим оплату…",
  CARD_BANK: "Ждёт код из SMS",
  CARD_SENT: "Оплата отправлена — ждём зачисление",
}

export function depositStatusText(deposit: RubDeposit | null): string {
  if (!deposit) return ""
  const { method, stage, stage_text, error, pay_url } = deposit
  if (deposit.status === "paid") return arrivedText(deposit)
  if (!isDepositActive(deposit)) return stage_text || error || "Истекла"
  if (method !== CARD) return pay_url ? "Ждёт оплаты по QR" : "Готовим QR для оплаты…"
  return (stage && STAGES[stage]) || stage_text || "В работе"
}
