/*
 * Draws a sum sent in a chat. MoneyCard shows what its props say, while CheckedMoneyCard first
 * looks in the UnpaidCards context for the message and passes on the result.
 */
import { useContext } from "react"
import { fmtVlm } from "@/wallet/shared/money.ts"
import type { ChatMessage, MoneyPayload } from "../../shared/message.ts"
import { UnpaidCards } from "../unpaid-cards.ts"
import css from "./cards.module.css"

interface Props {
  payload: MoneyPayload
  mine: boolean
  /** The reader's history has no such payment. */
  unpaid?: boolean
}

export function MoneyCard({ payload: { amount, asset, note }, mine, unpaid }: Props) {
  // The first letter also serves as the face of the coin: "V" for VLM.
  const ticker = asset || "VLM"
  // For the sender the words stay the same even if unpaid is set; the failure style goes by unpaid
  // alone.
  const told = mine ? "Вы отправили" : unpaid ? "Нет в вашей истории" : "Вам отправили"
  return (
    <div className={css.card}>
      <span className={css.coin}>{ticker[0]}</span>
      <div className={css.about}>
        <b>
          {mine ? "−" : "+"}
          {fmtVlm(amount, 6)} {ticker}
        </b>
        <span className={unpaid ? css.failure : undefined}>
          {told}
          {note && ` · ${note}`}
        </span>
      </div>
    </div>
  )
}

export function CheckedMoneyCard({ msg, ...card }: { msg: ChatMessage } & Omit<Props, "unpaid">) {
  // The set is searched by number, so an id held as "12" must become 12 first.
  const unpaid = useContext(UnpaidCards).has(Number(msg.id))
  return <MoneyCard {...card} unpaid={unpaid} />
}
