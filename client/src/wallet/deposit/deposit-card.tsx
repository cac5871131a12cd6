import type { RubDeposit } from "@contract/deposits.ts"
import type { ReactNode } from "react"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import { fmtCoin, fmtRubExact } from "../shared/money.ts"
import { PayForm } from "../shared/pay-form.tsx"
import css from "./deposit.module.css"
import { arrivedText } from "./rub-deposit.ts"

interface FrameProps {
  title?: string
  /** Leads back to the list of requests, where there is one. */
  onBack?: () => void
  children: ReactNode
}

export function DepositCard({ title, onBack, children }: FrameProps) {
  return (
    <section className="card">
      {onBack && <BackToList onBack={onBack} />}
      {title && <h2>{title}</h2>}
      {children}
    </section>
  )
}

export function BackToList({ onBack }: { onBack: () => void }) {
  return (
    <button type="button" className={css.back} onClick={onBack} data-way-back>
      ← К списку заявок
    </button>
  )
}

/** One step of a top-up: its fields with the button that sends them. */
export function DepositStep({ onSubmit, children }: { onSubmit: () => unknown; children: ReactNode }) {
  return (
    <PayForm className={css.step} onSubmit={onSubmit}>
      {children}
    </PayForm>
  )
}

/** A step in which the person only waits. */
export function Busy({ children }: { children: ReactNode }) {
  return (
    <div className={css.busy} role="status">
      <Spinner />
      <span>{children}</span>
    </div>
  )
}

export function PaidDeposit({ deposit, onBack }: { deposit: RubDeposit; onBack?: () => void }) {
  return (
    <DepositCard onBack={onBack}>
      <div className={css.paid} role="status">
        <Icon name="check" size={28} />
        {arrivedText(deposit)}
      </div>
    </DepositCard>
  )
}

interface DueProps {
  name: string
  deposit: RubDeposit
  /** Time until the request lapses: "9:41". */
  left: string | null
}

export function DepositDue({ name, deposit, left }: DueProps) {
  const { id, rub, pay_rub, vlm } = deposit
  return (
    <div className={css.due}>
      <div>
        <span className="hint">
          {name} · заявка №{id}
        </span>
        <strong>{fmtRubExact(pay_rub || rub)}</strong>
        <span className="hint">Придёт {fmtCoin(vlm)}</span>
      </div>
      {left && (
        <span className="chip" role="timer">
          {left}
        </span>
      )}
    </div>
  )
}
