/*
 * Draws the fields for title, description, way of sale, price, stock and term. It keeps no state:
 * each input reports its own part of the form through `change`, and the new form comes back as a
 * prop. Which fields appear depends on the kind: stock for everything but "instant", hours for
 * "manual" alone. Values of hidden fields stay in the form.
 */
import type { BoardFees } from "@contract/board.ts"
import { digitsOnly } from "@/core/base/format.ts"
import { Field, Row, Segments, Toggle } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import css from "./board.module.css"
import { KIND, KINDS, kindLabel } from "./board-texts.ts"
import editorCss from "./editor.module.css"
import type { ListingForm } from "./listing-form.ts"

/**
 * Keyed by the kind, so a kind added to the contract does not compile until it has its words here.
 */
const NEXT: Record<ListingForm["kind"], string> = {
  instant: "на следующем шаге загрузите товары (ключи, логины), каждый выдаётся один раз",
  manual: "покупатель ждёт вас в чате, деньги у гаранта",
  service: "покупатель оплачивает, вы отмечаете этапы в сделке",
}
/**
 * `as const` keeps the keys as the literals "VLM" and "RUB". As plain strings they would not fit
 * the form's `mode`.
 */
const MODES = [
  { key: "VLM", label: "USDT VLM" },
  { key: "RUB", label: "₽" },
] as const

interface Props {
  form: ListingForm
  /**
   * Takes just the fields that change, and the caller lays them over the rest.
   */
  change: (next: Partial<ListingForm>) => void
  fees: BoardFees
  /** Once saved, a listing keeps the way in which it is sold. */
  isSaved: boolean
}

/** What is sold, for how much, and how the buyer gets it. */
export function ListingTerms({ form, change, fees, isSaved }: Props) {
  const { title, description, kind, mode, price, stock, unlimited, hours } = form
  // For stock and hours, at most six digits: "12345678" is cut to "123456". An empty result is
  // allowed while typing; `requestOf` turns it into a stock of 0 or a term of 24 hours.
  const digits = (text: string) => digitsOnly(text).slice(0, 6)
  // Three things below are easy to miss. The choice of kind is gone once the listing is saved. The
  // fee comes in hundredths of a percent, so 250 reads as 2.5%, and a missing least fee is shown
  // as 1. "Без ограничения" only blanks the stock input: the typed number stays in the form and is
  // back when the toggle is switched off.
  return (
    <>
      <Field label="Заголовок *">
        <input
          className="input"
          maxLength={120}
          placeholder="Коротко и точно: что продаёте"
          value={title}
          onChange={({ target }) => change({ title: target.value })}
        />
      </Field>
      <Field label="Описание">
        <textarea
          className="input"
          rows={4}
          maxLength={4000}
          placeholder="Что входит, гарантии, условия замены, как происходит передача"
          value={description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      {!isSaved && (
        <fieldset className={css.group}>
          <legend>Тип выдачи</legend>
          <div className={`chips ${css.wrap}`}>
            {KINDS.map((choice) => (
              <button
                key={choice}
                type="button"
                aria-pressed={choice === kind}
                onClick={() => change({ kind: choice })}
              >
                {kindLabel(choice)}
              </button>
            ))}
          </div>
          <p className="hint">
            {KIND[kind][1]} — {NEXT[kind]}
          </p>
        </fieldset>
      )}
      <div className={css.group}>
        <div className={editorCss.money}>
          <Field label="Цена">
            <SumInput
              digits={2}
              placeholder={mode === "RUB" ? "₽" : "VLM"}
              value={price}
              onChange={(price) => change({ price })}
            />
          </Field>
          <Segments label="Валюта цены" choices={MODES} value={mode} onChange={(next) => change({ mode: next })} />
        </div>
        <p className="hint">
          {mode === "RUB"
            ? "Цена фиксирована в рублях: покупатель платит эквивалент в USDT VLM по курсу на момент покупки."
            : "Цена фиксирована в USDT VLM; рядом покупатель увидит ₽-эквивалент."}{" "}
          Комиссия Доски {fees.fee_bps / 100}%, не меньше {fmtCoin(fees.min_fee_vlm ?? 1)} — платит покупатель поверх
          цены.
        </p>
      </div>
      {kind !== "instant" && (
        <div className={css.group}>
          <Field label="Наличие">
            <input
              className="input"
              inputMode="numeric"
              placeholder="шт."
              disabled={unlimited}
              value={unlimited ? "" : stock}
              onChange={({ target }) => change({ stock: digits(target.value) })}
            />
          </Field>
          <div className="list">
            <Row
              title="Без ограничения"
              right={<Toggle checked={unlimited} onChange={(on) => change({ unlimited: on })} />}
            />
          </div>
        </div>
      )}
      {kind === "manual" && (
        <Field label="Срок выдачи, часов" hint="Не уложились — покупатель получает напоминание и может открыть спор.">
          <input
            className="input"
            inputMode="numeric"
            value={hours}
            onChange={({ target }) => change({ hours: digits(target.value) })}
          />
        </Field>
      )}
    </>
  )
}
