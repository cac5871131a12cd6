import { cls } from "@/core/ui/cls.ts"
import { Segments } from "@/core/ui/kit.ts"
import { COIN, fmtCoin, fmtRubExact } from "../shared/money.ts"
import { SumField } from "../shared/sum-field.tsx"
import css from "./deposit.module.css"
import type { RubQuoteState, Unit } from "./use-rub-quote.ts"

const RUB_PRESETS = [1500, 2000, 3000, 5000]
const UNITS: { key: Unit; label: string }[] = [
  { key: "rub", label: "В рублях" },
  { key: "vlm", label: `В ${COIN}` },
]

/** The sum, in either currency, with what it comes to in the other. */
export function RubQuote({ state }: { state: RubQuoteState }) {
  const { unit, text, amount, quote, terms, error, isOutside, type, choose, preset } = state
  const { min_rub = 0, max_rub = 0, min_vlm } = terms ?? {}
  const presets = RUB_PRESETS.filter((rub) => rub >= min_rub && (!max_rub || rub <= max_rub))
  return (
    <div className={css.quote}>
      <Segments label="Валюта суммы" choices={UNITS} value={unit} onChange={choose} />
      <SumField aria-label="Сумма" unit={unit === "rub" ? "₽" : COIN} value={text} onChange={type} />
      <p className={css.other}>
        {quote && (unit === "rub" ? `Придёт ${fmtCoin(quote.vlm)}` : `К оплате ${fmtRubExact(quote.rub)}`)}
      </p>
      <div className={cls("chips", css.presets)}>
        {presets.map((rub) => (
          <button key={rub} type="button" aria-pressed={unit === "rub" && amount === rub} onClick={() => preset(rub)}>
            {fmtRubExact(rub)}
          </button>
        ))}
      </div>
      {error && <p className={css.wrong}>{error.message}</p>}
      {!terms && <p className={css.limits} />}
      {min_rub > 0 && (
        <p className={isOutside ? css.wrong : css.limits}>
          Минимум {fmtRubExact(min_rub)}
          {min_vlm ? ` (≈ ${fmtCoin(min_vlm)})` : ""}
          {max_rub ? ` · максимум ${fmtRubExact(max_rub)} за раз` : ""}
        </p>
      )}
    </div>
  )
}
