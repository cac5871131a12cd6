import type { DepositQuote, RubDeposit, RubDepositReply } from "@contract/deposits.ts"
import type { ReactNode } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { fmtRubExact } from "../shared/money.ts"
import { payOnce } from "../shared/pay.ts"
import { BackToList, DepositCard, DepositStep } from "./deposit-card.tsx"
import { RubQuote } from "./rub-quote.tsx"
import { useRubQuote } from "./use-rub-quote.ts"

export interface DepositFormProps {
  /** What the balance lacks, in USDT VLM. */
  need: number
  /** The request to follow; a new one without it. */
  initialDep?: RubDeposit | null
  onBack?: () => void
  /** A request was made or has changed: the list of requests has to be loaded again. */
  onChange?: () => void
}

interface NewDepositProps extends Omit<DepositFormProps, "initialDep"> {
  method: string
  title: string
  /** Explains how this method is paid. */
  text: string
  /** Label of the button; `sum` is empty as long as none is known. */
  button: (sum: string) => string
  help: (terms: Partial<DepositQuote>) => string
  /** What else the method asks for; null until it is complete. */
  payer?: { phone?: string } | null
  onCreated: (deposit: RubDeposit) => void
  /** The fields for what else the method asks for. */
  children?: ReactNode
}

/** Asks for a sum and makes the request. */
export function NewDeposit(props: NewDepositProps) {
  const { method, title, text, need, button, help, payer = {}, onCreated, onBack, onChange, children } = props
  const state = useRubQuote(method, need)
  const { quote, terms } = state
  const [create, busy] = useAction(async () => {
    if (!quote) return
    try {
      const body = { vlm: quote.vlm, method, ...payer }
      onCreated((await state.pay(() => payOnce<RubDepositReply>("/api/vlm/deposit/rub", body))).deposit)
    } finally {
      // After a lost answer, too: the request may have been made.
      onChange?.()
    }
  })
  if (terms?.enabled === false) return onBack && <BackToList onBack={onBack} />
  return (
    <DepositCard title={title} onBack={onBack}>
      <p>{text}</p>
      <DepositStep onSubmit={create}>
        <RubQuote state={state} />
        {children}
        <button type="submit" className="btn primary" disabled={!state.canOrder || !payer || busy}>
          {busy ? "…" : button(quote ? fmtRubExact(quote.rub) : "")}
        </button>
      </DepositStep>
      <p>{help(terms ?? {})}</p>
    </DepositCard>
  )
}
