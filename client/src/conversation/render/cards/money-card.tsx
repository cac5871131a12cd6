import { fmtVlm } from "@/wallet/shared/money.ts"
import type { MoneyPayload } from "../../shared/message.ts"
import css from "./cards.module.css"

export function MoneyCard({ payload: { amount, asset, note }, mine }: { payload: MoneyPayload; mine: boolean }) {
  const ticker = asset || "VLM"
  return (
    <div className={css.card}>
      <span className={css.coin}>{ticker[0]}</span>
      <div className={css.about}>
        <b className={css.sum}>
          {mine ? "−" : "+"}
          {fmtVlm(amount, 6)} {ticker}
        </b>
        <span>
          {mine ? "Вы отправили" : "Вам отправили"}
          {note && ` · ${note}`}
        </span>
      </div>
    </div>
  )
}
