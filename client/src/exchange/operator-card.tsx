/*
 * Draws one seller's offer as a single button: who it is, their figures and ways to pay, then the
 * price and percent. The card shows either the price of a coin and how much is available, or, when
 * `total` is given, the cost of the whole sum alone.
 */
import type { OperatorOffer } from "@contract/p2p.ts"
import { Avatar } from "@/core/ui/kit.ts"
import { fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"
import row from "./list-row.module.css"
import css from "./operator-card.module.css"
import { sellerFigures, waysToPay } from "./order-texts.ts"

interface Props {
  op: OperatorOffer
  onPick: () => void
  /** Roubles for the whole sum. */
  total?: number
}

/** One seller in a list of them. */
export function OperatorCard({ op, onPick, total }: Props) {
  // Compared with `undefined`, so a total of 0 still counts as one. An offer without `price_rub`
  // shows no price.
  const price = total === undefined ? op.price_rub && `${fmtVlm(op.price_rub)} ₽` : fmtRubExact(total)
  const available = total === undefined && op.available !== undefined && ` · до ${fmtVlm(op.available, 0)}`
  return (
    <button type="button" className={row.row} onClick={onPick}>
      <Avatar user={op.user} size={42} online={op.online} />
      <span className={css.text}>
        <span className={css.name}>
          <b>@{op.user.username}</b>
          {op.new && <span className="chip">новый</span>}
        </span>
        <span>{sellerFigures(op)}</span>
        <span>{waysToPay(op.banks)}</span>
      </span>
      <span className={css.price}>
        {price && <b>{price}</b>}
        <span>
          {fmtVlm(op.percent)}%{available}
        </span>
      </span>
    </button>
  )
}
