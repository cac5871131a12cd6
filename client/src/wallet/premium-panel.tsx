import type { PremiumStatus } from "@contract/premium.ts"
import type { WalletRecord } from "@contract/wallet.ts"
import { useRef, useState } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Icon, useToast, Waiting } from "@/core/ui/kit.ts"
import css from "./premium-panel.module.css"
import { COIN, fmtCoin, fmtVlm, lackingOf } from "./shared/money.ts"
import { isUnanswered, lookAgain, payOnce } from "./shared/pay.ts"
import { PREMIUM_TERMS, premiumPrice } from "./shared/premium-price.ts"
import { Unanswered } from "./shared/unanswered.tsx"

const PATH = "/api/vlm/premium"

interface Props {
  wallet: WalletRecord | null
  /** Premium was bought. */
  onChanged?: () => void
}

export function PremiumPanel({ wallet, onChanged }: Props) {
  const {
    data: info,
    error,
    reload,
    take,
  } = useLoad((signal) => api<PremiumStatus>(PATH, { signal }), [], {
    on: ["vlm:updated"],
  })
  if (!info) return <Waiting error={error} onRetry={reload} />
  const { staff, active, until, perks } = info
  const end = active && formatDate(until)
  const state = staff ? "Включён навсегда" : end && `Активен до ${end}`
  const bought = (next: PremiumStatus) => {
    onChanged?.()
    // The button waits for it: it would offer the same once more.
    return take(next, next)
  }
  return (
    <div className={css.panel}>
      <div className={`card ${css.about}`}>
        <span className={css.star}>⭐</span>
        <h3>Vellomirk Premium</h3>
        <p>{state || `Подписка за ${COIN}. Тревожный PIN и маскировка — уже внутри.`}</p>
        {!REVIEW_MODE && (
          <ul>
            {perks?.map((perk) => (
              <li key={perk}>
                <Icon name="check" size={18} />
                {perk}
              </li>
            ))}
          </ul>
        )}
      </div>
      {!staff && !REVIEW_MODE && (
        <PremiumTermPicker info={info} balance={wallet?.balances.VLM ?? 0} onBought={bought} reload={reload} />
      )}
    </div>
  )
}

interface PickerProps {
  info: PremiumStatus
  balance: number
  onBought: (now: PremiumStatus) => Promise<void>
  reload: () => void
}

function PremiumTermPicker({ info: { active, price_vlm_month }, balance, onBought, reload }: PickerProps) {
  const toast = useToast()
  const [months, setMonths] = useState(1)
  const price = premiumPrice(price_vlm_month, months)
  const isTried = isUnanswered(PATH, { months })
  const lacking = isTried ? 0 : lackingOf(price, balance)
  // Until the answer is there the button goes on naming what was pressed: the same press again prolongs nothing.
  const isRenewal = useRef(active)
  if (!isTried) isRenewal.current = active
  const [buy, buying] = useAction(async () => {
    const now = await payOnce<PremiumStatus>(PATH, { months }, { expected_price: price }).catch(lookAgain(reload))
    toast("Premium активирован", "success")
    await onBought(now)
  })
  return (
    <section className={css.terms}>
      <h3 className="section-h">Срок</h3>
      <div className={css.tiles}>
        {PREMIUM_TERMS.map((term) => (
          <button
            key={term.months}
            type="button"
            aria-pressed={term.months === months}
            disabled={buying}
            onClick={() => setMonths(term.months)}
          >
            <span>{term.months} мес.</span>
            <b>{fmtVlm(premiumPrice(price_vlm_month, term.months))}</b>
            <small>{COIN}</small>
            {term.label && <span className="chip green">{term.label}</span>}
          </button>
        ))}
      </div>
      {!buying && <Unanswered path={PATH} body={{ months }} />}
      <button type="button" className="btn primary block" disabled={buying || lacking > 0} onClick={() => void buy()}>
        {buying ? "…" : `${isRenewal.current ? "Продлить" : "Купить Premium"} за ${fmtCoin(price)}`}
      </button>
      {lacking > 0 && <p className="hint">Не хватает {fmtCoin(lacking)} — пополните кошелёк.</p>}
    </section>
  )
}
