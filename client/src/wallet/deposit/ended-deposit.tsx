import { COIN } from "../shared/money.ts"
import { DepositCard } from "./deposit-card.tsx"
import { sentence } from "./rub-deposit.ts"

interface EndedDepositProps {
  reason: string
  /** The money may still be on its way. */
  isLate?: boolean
  /** What to do when no money is on its way. */
  advice?: string
  /** Label of the button that leads to a new request. */
  again?: string
  onAgain: () => void
  onBack?: () => void
}

const NEW = "Новая заявка"

export function EndedDeposit({ reason, isLate, advice = "", again = NEW, onAgain, onBack }: EndedDepositProps) {
  const title = isLate ? "Время на оплату вышло" : "Оплата не прошла"
  const text = sentence(reason)
  return (
    <DepositCard title={title} onBack={onBack}>
      {text !== `${title}.` && (
        <p>
          {text} {!isLate && advice}
        </p>
      )}
      {isLate && <p>Если вы уже оплатили — ничего делать не нужно: {COIN} придут сами в течение суток.</p>}
      <button type="button" className="btn" onClick={onAgain}>
        {isLate ? NEW : again}
      </button>
    </DepositCard>
  )
}
