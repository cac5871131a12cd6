import type { RubDeposit, RubDepositReply } from "@contract/deposits.ts"
import { useRef, useState } from "react"
import { digitsOnly } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Field } from "@/core/ui/kit.ts"
import { fmtRubExact } from "../shared/money.ts"
import { retype } from "../shared/retype.ts"
import { formatCardExpiry, formatCardNumber } from "./card-text.ts"
import css from "./deposit.module.css"
import { DepositStep } from "./deposit-card.tsx"

interface CardFieldsProps {
  deposit: RubDeposit
  onSent: (reply: Partial<RubDepositReply>) => void
  onFailed: () => void
}

/** The card's data is held by these fields alone, and goes with them as soon as the request has moved on. */
export function CardFields({ deposit, onSent, onFailed }: CardFieldsProps) {
  const [card, setCard] = useState({ pan: "", exp: "", cvc: "" })
  const [pan, exp, cvc] = [card.pan, card.exp, card.cvc].map(digitsOnly) as [string, string, string]
  const once = useOneEffect()
  // Tells a repeated request from another card: the card's number itself must not stay in memory.
  const changes = useRef(0)
  const type = (change: Partial<typeof card>) => {
    changes.current++
    setCard((old) => ({ ...old, ...change }))
  }
  const [pay, busy] = useAction(async () => {
    const send = (idemKey: string) =>
      api<Partial<RubDepositReply>>(`/api/vlm/deposit/rub/${deposit.id}/card`, {
        method: "POST",
        body: { pan, exp, cvc },
        idemKey,
      })
    try {
      onSent(await once(changes.current, send))
    } catch (error) {
      // The service may have taken the card although its answer was lost.
      onFailed()
      throw error
    }
  })
  const isComplete = pan.length >= 16 && exp.length === 4 && cvc.length >= 3
  const field = { className: "input", inputMode: "numeric", autoComplete: "off" } as const

  return (
    <DepositStep onSubmit={pay}>
      <Field label="Номер карты">
        <input
          {...field}
          // biome-ignore lint/a11y/noAutofocus: it is what was asked for
          autoFocus
          value={card.pan}
          onChange={(event) => type({ pan: retype(event.target, formatCardNumber) })}
        />
      </Field>
      <div className={css.pair}>
        <Field label="ММ/ГГ">
          <input
            {...field}
            value={card.exp}
            onChange={(event) => type({ exp: retype(event.target, formatCardExpiry) })}
          />
        </Field>
        <Field label="CVC">
          <input
            {...field}
            className={`input ${css.masked}`}
            value={card.cvc}
            onChange={(event) => type({ cvc: digitsOnly(event.target.value).slice(0, 4) })}
          />
        </Field>
      </div>
      <button type="submit" className="btn primary" disabled={!isComplete || busy}>
        {busy ? "…" : `Оплатить ${fmtRubExact(deposit.rub)}`}
      </button>
      <p className="hint">
        Карта передаётся в платёжный сервис по защищённому каналу и у нас не сохраняется. Дальше — подтверждение в окне
        вашего банка прямо здесь.
      </p>
    </DepositStep>
  )
}
