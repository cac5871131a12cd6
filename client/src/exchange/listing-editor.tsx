/*
 * The seller's form for putting coins up for sale and changing the terms. Unsaved edits live in a
 * draft that is laid over the values of the current listing, so fields the person hasn't touched
 * follow the service. Saving checks the merged form, sends it through changeListing, drops the
 * draft and passes the answer up by onSaved. The switch and the closing button save on their own,
 * apart from the form, and a regular ping runs while the listing is online.
 */
import type { P2PListing, P2POverview } from "@contract/p2p.ts"
import type { WalletRecord } from "@contract/wallet.ts"
import { useEffect, useRef, useState } from "react"
import { digitsOnly } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Field, Icon, IconBtn, useToast } from "@/core/ui/kit.ts"
import { Figures } from "@/wallet/shared/figures.tsx"
import { COIN, fmtRubExact, fmtVlm, readSum } from "@/wallet/shared/money.ts"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import { CloseListing, changeListing, OnlineSwitch } from "./listing-controls.tsx"
import css from "./listing-editor.module.css"
import {
  dealLadderText,
  emptyMethod,
  type FormFields,
  formOf,
  limitsOf,
  MAX_METHODS,
  type MethodFields,
  requestOf,
} from "./listing-form.ts"
import { isActiveOrder } from "./order-texts.ts"

interface Props {
  data: P2POverview
  wallet: WalletRecord | null
  /** Gets every listing that the service answers with. */
  onSaved: (listing: P2PListing) => void
}

const PING_MS = 60_000

/** Buyers see whoever has the app open. */
function usePing(active: boolean) {
  useEffect(() => {
    // Changing to offline clears the timer through the cleanup of the previous run, and this line
    // keeps a new one from starting.
    if (!active) return
    const ping = () => void api("/api/p2p/ping", { method: "POST" }).catch(() => {})
    // An interval fires first after a full minute, so without this call the seller would go
    // unreported for that long. A failed ping is ignored, as the next tick tries again.
    ping()
    const timer = setInterval(ping, PING_MS)
    return () => clearInterval(timer)
  }, [active])
}

export function P2PListingEditor({ data, wallet, onSaved }: Props) {
  const { listing, stats, rub_per_usdt: rate, kpi } = data
  const toast = useToast()
  const once = useOneEffect()
  /** What the person has changed. Everything else follows the listing. */
  const [changes, change, dropChanges] = useFormDraft<FormFields>(
    listing ? "p2p_changes" : "p2p_listing",
    listing !== null,
  )
  const [errors, setErrors] = useState<{ amount?: string; percent?: string }>({})
  const editor = useRef<HTMLDivElement>(null)
  // Brings the first wrong field into sight: the button stands far below it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: at each press
  useEffect(() => {
    // Each press stores a new errors object, so the effect runs again even when the same field is
    // still wrong. Without a marked field the query finds nothing and the page stays put.
    editor.current?.querySelector("[data-invalid]")?.scrollIntoView({ behavior: "smooth", block: "center" })
  }, [errors])
  // The draft wins field by field: if the listing has 3 percent and the draft holds just a new
  // min_rub, the form shows 3 percent with the new minimum. An emptied field is an empty string,
  // not undefined, so it stays empty and doesn't fall back to the listing.
  const form = { ...formOf(listing, stats), ...changes }
  const limits = limitsOf(stats)
  const free = fmtVlm(wallet?.balances.VLM)
  // Used for the price example under the fields. With a rate of 90 and 2 percent the buyer pays 90
  // × 1.02 = 91.8 per coin; text that can't be read as a number counts as 0.
  const percent = readSum(form.percent) ?? 0
  // Follows the seller's own switch, not online_now: the ping has to run before the service can
  // count them as present.
  usePing(listing?.online === true)

  const [save, saving] = useAction(async () => {
    // Whether the amount was edited is told apart from its value, because the merged form alone
    // can't show if the number came from the person or from the listing.
    const request = requestOf(form, { listing, stats, touchedAmount: changes.amount !== undefined })
    // Also clears the marks of the previous press once the form is valid.
    setErrors("errors" in request ? request.errors : {})
    // Ends the action before any request. The messages of all wrong fields are joined into one,
    // with the draft kept for correction.
    if ("errors" in request) throw new Error(Object.values(request.errors).join(". "))
    const { body } = request
    // The key comes from once, which is given the body, and travels with the request as its
    // idempotency key, so a repeated attempt can be recognised as the same change.
    const saved = await once(body, (idemKey) => changeListing("", body, idemKey))
    // The wording depends on the listing in the answer, not on what was asked for, since a save
    // can also end with nothing listed.
    toast(saved.listed ? "Объявление выставлено, сумма заморожена" : "Объявление снято, остаток на балансе", "success")
    // Comes after the request on purpose: if it throws, this line isn't reached and the person's
    // edits survive. It gets the edits as they were when this save was built.
    dropChanges(changes)
    onSaved(saved)
  })

  const closed = (saved: P2PListing) => {
    // After closing, only the amount is handed over for dropping, as it belonged to the listing
    // just taken down. Terms, percent and payment details still being edited are not part of it.
    dropChanges({ amount: changes.amount })
    onSaved(saved)
  }
  const setPercent = (text: string) => {
    // Caps while typing: with a maximum of 5, typing 7 puts 5 in the field. Text within the limit
    // is kept as typed, and unreadable or empty text counts as 0 for the comparison, so the field
    // can be cleared.
    change({ percent: (readSum(text) ?? 0) > limits.max_markup_pct ? String(limits.max_markup_pct) : text })
  }
  const setMost = (text: string) => {
    // Strips everything but digits before comparing. With a limit of 100000, typing 250000 gives
    // 100000; an empty field becomes 0 in the comparison and stays empty.
    const next = digitsOnly(text)
    change({ max_rub: Number(next) > limits.max_deal_rub ? String(limits.max_deal_rub) : next })
  }

  return (
    <div ref={editor} className={css.editor}>
      {!listing?.listed && (
        <section className={`card ${css.good}`}>
          <b>Мерчанты уже подключены — можно начинать</b>
          <p>
            У нас свои надёжные проверенные мерчанты: они каждый день присылают покупателей. Выставьте объявление со
            своим процентом — заявки пойдут сразу, с первого дня.
          </p>
        </section>
      )}
      {listing?.listed && (
        <section className="card">
          <CloseListing orders={data.orders} disabled={saving} onClosed={closed} />
          <p>
            Заморожено {fmtVlm(listing.listing_hold)} {COIN}. Свободно на балансе {fmtVlm(listing.balance)}.{" "}
            {data.orders.some(isActiveOrder)
              ? "Сначала завершите сделки и споры — тогда остаток вернётся на баланс."
              : "Остаток сразу вернётся на баланс."}
          </p>
        </section>
      )}
      {listing && !listing.listed && listing.sell_left > 0 && (
        <p className="notice">
          Объявление ещё не заморожено. Сохраните сумму — она спишется с баланса и объявление станет выставленным.
        </p>
      )}
      {listing && <OnLine listing={listing} kpi={kpi} onSaved={onSaved} />}

      <Field
        label={`Сколько ${COIN} выставить`}
        error={errors.amount}
        hint={`Свободно на балансе ${free}. Сумма сразу замораживается. Вернётся, когда снимете объявление, если нет незавершённых сделок и споров.`}
      >
        <SumInput
          placeholder={`от ${limits.min_listing}`}
          value={form.amount}
          onChange={(amount) => change({ amount })}
        />
      </Field>
      <div className={css.three}>
        <Field label={`Ваш процент, до ${limits.max_markup_pct}%`} error={errors.percent}>
          <SumInput digits={2} value={form.percent} onChange={setPercent} />
        </Field>
        <Field label="От, ₽">
          <input
            className="input"
            inputMode="numeric"
            autoComplete="off"
            value={form.min_rub}
            onChange={({ target }) => change({ min_rub: digitsOnly(target.value) })}
          />
        </Field>
        <Field label="До, ₽">
          <input
            className="input"
            inputMode="numeric"
            autoComplete="off"
            value={form.max_rub}
            onChange={({ target }) => setMost(target.value)}
          />
        </Field>
      </div>
      <p className="hint">
        {rate
          ? `Курс Rapira сейчас ${fmtVlm(rate)} ₽ за 1 ${COIN}. С вашим процентом покупатель платит ${fmtVlm(rate * (1 + percent / 100))} ₽ за 1 ${COIN}. `
          : "Покупатель платит курс Rapira плюс ваш процент. "}
        Процент — не больше {limits.max_markup_pct}%. {dealLadderText(listing, stats)}
      </p>

      <Methods methods={form.methods} onChange={(methods) => change({ methods })} />

      <Field label="Ваши условия (покупатель соглашается с ними перед оплатой)">
        <textarea
          className={`input ${css.terms}`}
          rows={3}
          maxLength={1500}
          placeholder="Например: перевод только со своей карты, без комментариев к платежу"
          value={form.terms}
          onChange={({ target }) => change({ terms: target.value })}
        />
      </Field>
      <section className={`notice ${css.rules}`}>
        <b>Правила</b>
        <p>• Подтверждайте только когда деньги видны в приложении банка. Скриншоты — не доказательство.</p>
        <p>
          • Требования к переводу — с чьей карты, из какого банка, с комментарием или без — пишите в «Ваших условиях».
          Покупатель соглашается с ними перед оплатой, по ним решается спор. На какие карты и от кого принимать деньги —
          решаете и отвечаете вы.
        </p>
        <p>
          • Не подтвердили за {limits.confirm_window_min} мин — покупатель может открыть спор. Две сделки подряд без
          подтверждения — вы сняты с линии.
        </p>
        <p>
          • На спор отвечайте за {Math.round(limits.evidence_min / 60)} ч выпиской поступлений. Молчание — спор решится
          без вас.
        </p>
      </section>
      <button type="button" className="btn primary block" disabled={saving} onClick={() => void save()}>
        {saving ? "…" : listing?.listed ? "Сохранить объявление" : "Выставить на продажу"}
      </button>
    </div>
  )
}

/**
 * The first matching reason wins, from what the seller can't change to what they can: disabled by
 * a moderator, not listed yet, visible now. Below that, the switch alone tells "keep the app open"
 * from "turned off".
 */
function statusLine({ status, listed, online, online_now }: P2PListing): string {
  if (status !== "active") return "Объявление отключено модератором"
  if (!listed) return "Сначала выставьте объявление"
  if (online_now) return "Вас видят покупатели в приложении и покупатели магазинов"
  return online ? "Держите приложение открытым — иначе вас не видно" : "Выключено — новых сделок не будет"
}

function OnLine({
  listing,
  kpi,
  onSaved,
}: Pick<P2POverview, "kpi"> & { listing: P2PListing; onSaved: Props["onSaved"] }) {
  // The switch gets the same onSaved as the form, but never touches the draft, so going online in
  // the middle of an edit loses nothing.
  return (
    <section className="card">
      <div className={css.line}>
        <span>
          <b>На линии</b>
          <span className="hint">{statusLine(listing)}</span>
        </span>
        <OnlineSwitch listing={listing} onSaved={onSaved} />
      </div>
      <Figures
        of={[
          { label: "В объявлении", value: fmtVlm(listing.listing_hold) },
          { label: "В сделках", value: fmtVlm(listing.frozen), isHeld: true },
          { label: "Сделок", value: listing.stats?.deals ?? 0 },
        ]}
      />
      {kpi && (
        <p>
          За 30 дней: {kpi.d30.completed} сделок, заработано {fmtRubExact(kpi.d30.earned_rub)} процентом
        </p>
      )}
    </section>
  )
}

function Methods({ methods, onChange }: { methods: MethodFields[]; onChange: (methods: MethodFields[]) => void }) {
  // Builds a new array with one replaced entry and leaves the given one alone, which matters
  // because the methods may come straight from the listing. For at = 1 and { bank: "X" } the
  // second entry keeps its details and the others are passed on as they are.
  const set = (at: number, fields: Partial<MethodFields>) =>
    onChange(methods.map((method, index) => (index === at ? { ...method, ...fields } : method)))
  // Rows are fully controlled by the parent, and each change sends up the whole array, which then
  // becomes one field of the draft. The remove button needs at least two rows, so the last one
  // can't be deleted here, and the add button goes once MAX_METHODS is reached.
  return (
    <section className={css.methods}>
      <h2 className="section-h">Реквизиты</h2>
      {methods.map((method, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: new ones have nothing else, and every field's text comes from above
        <div className="card" key={at}>
          <div className={css.name}>
            <input
              className="input"
              maxLength={40}
              placeholder="Название, например: Сбер"
              aria-label="Название реквизитов"
              value={method.bank}
              onChange={({ target }) => set(at, { bank: target.value })}
            />
            {methods.length > 1 && (
              <IconBtn
                name="trash"
                title="Убрать"
                onClick={() => onChange(methods.filter((_, index) => index !== at))}
              />
            )}
          </div>
          <textarea
            className={`input ${css.details}`}
            rows={4}
            maxLength={500}
            aria-label="Реквизиты"
            placeholder={
              "Как перевести деньги — пишите сами:\nномер карты, или телефон и банк для СБП,\nили любые другие реквизиты"
            }
            value={method.details}
            onChange={({ target }) => set(at, { details: target.value })}
          />
        </div>
      ))}
      {methods.length < MAX_METHODS && (
        <button type="button" className="btn ghost" onClick={() => onChange([...methods, emptyMethod()])}>
          <Icon name="plus" size={18} />
          Ещё реквизиты
        </button>
      )}
    </section>
  )
}
