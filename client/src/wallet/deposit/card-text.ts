import type { CardLiveState, RubDeposit } from "@contract/deposits.ts"
import { capitalized, digitsOnly } from "@/core/base/format.ts"

export const formatCardNumber = (text: string) =>
  digitsOnly(text)
    .slice(0, 19)
    .replace(/\d{4}(?=\d)/g, "$& ")

export const formatCardExpiry = (text: string) =>
  digitsOnly(text)
    .slice(0, 4)
    .replace(/^(\d\d)(?=\d)/, "$1/")

const CARD_STAGE_TEXTS: Partial<Record<string, string>> = {
  CARD_QUEUED: "Готовим оплату…",
  CARD_EXCHANGE: "Готовим оплату — обычно около минуты…",
  CARD_BANK: "Открываем окно банка для подтверждения…",
}

function checkingText({ typing, bank_step, code_error }: CardLiveState): string {
  if (typing) return "Вводим код в окно банка…"
  if (bank_step === "ok" || bank_step === "continue") return "Банк подтвердил операцию — завершаем оплату…"
  if (bank_step === "processing") return "Код отправлен — банк проверяет…"
  if (bank_step !== "error") return "Банк обрабатывает операцию…"
  return `${capitalized(code_error || "Банк сообщил об ошибке")} — ждём ответ платёжного сервиса…`
}

/** What happens on the bank's page while there is nothing to type. */
export function cardLiveText(live: CardLiveState | undefined, { stage }: Pick<RubDeposit, "stage">): string {
  if (live?.checking) return checkingText(live)
  if (live?.bank_step === "loading") return "Банк отправляет SMS с кодом — поле появится через несколько секунд…"
  if (live?.site_attempt) {
    const { site_attempt: last, site_attempts: most } = live
    if (most && last >= most) return "Платёжный сервис не принял данные перевода — завершаем заявку…"
    const next = `попытка ${last + 1}${most ? ` из ${most}` : ""}`
    return `Платёжный сервис не принял данные перевода — пробуем ещё раз (${next})…`
  }
  return CARD_STAGE_TEXTS[live?.stage ?? ""] ?? CARD_STAGE_TEXTS[stage ?? ""] ?? "Готовим оплату…"
}
