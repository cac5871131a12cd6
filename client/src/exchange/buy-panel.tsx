/*
 * Turns a sum in roubles into a purchase from one seller. The sum steers what is shown: below the
 * minimum the general list of sellers, within the limits a quote for exactly that sum, above the
 * limit only a notice. The picked seller is kept as an id and looked up in the current quote at
 * each render, so the terms sheet follows what was loaded last. A purchase carries the version of
 * the offer that was on the screen. When it succeeds, pick and sum are cleared and the parent
 * opens the deal; when it fails, either the quote is loaded again or the parent learns that the
 * outcome is unknown.
 */
import type { BuyReply, BuyRequest, OffersReply, OperatorOffer } from "@contract/p2p.ts"
import { useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { type ApiError, api } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { Avatar, Empty, Field, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { COIN, fmtRubExact, fmtVlm, readSum } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import css from "./buy-panel.module.css"
import { OperatorCard } from "./operator-card.tsx"

interface Props {
  /**
   * Gets the id of the order from the reply, also when that order had been made earlier.
   */
  onOpenDeal: (id: number) => void
  /** A purchase got no answer: it may have been made all the same. */
  onLost: () => void
  /** Roubles of one deal. */
  maxDeal: number
  /** Minutes to pay. */
  payMin: number
}

/**
 * The smallest sum that is quoted; 100 itself is enough.
 */
const MIN_RUB = 100
/**
 * Milliseconds between a change of the sum and the request for its offers.
 */
const TYPING_MS = 400

/** Who sells for so many roubles; nothing as long as the sum is too small or too large. */
function useQuote(amount: number | null) {
  // The pause comes before the request and both get the signal, so a load that is aborted while
  // the person still types can end without asking the service.
  const load = useLoad(
    async (signal) => {
      // Null gives no data and sends no request, but the hook still runs, as the order of hooks
      // must not change.
      if (amount === null) return null
      await sleep(TYPING_MS, signal)
      // The sum travels with its reply, so that the check below can tell whether the offers belong
      // to the sum now typed.
      return { for: amount, ...(await api<OffersReply>(`/api/p2p/operators?amount_rub=${amount}`, { signal })) }
    },
    [amount],
  )
  // With every change of the sum the offers for the last one are gone.
  return { ...load, data: load.data?.for === amount ? load.data : null }
}

/** Asks for a sum in roubles and shows every seller's price for it. */
export function BuyPanel({ onOpenDeal, onLost, maxDeal, payMin }: Props) {
  const toast = useToast()
  const [typed, setTyped] = useDraft("p2p_buy_rub")
  // An empty or unreadable sum counts as 0, which is below the minimum and so leads to the general
  // list.
  const amount = readSum(typed) ?? 0
  // Both limits are inclusive. With a maximum of 50000, 99.99 shows the general list, 100 and
  // 50000 are quoted, and 50000.01 shows the notice.
  const isOver = amount > maxDeal
  const isAsked = amount >= MIN_RUB && !isOver
  // Does not depend on the sum. It fills the list before a sum is typed and lends its rate while
  // no quote is there.
  const book = useLoad((signal) => api<OffersReply>("/api/p2p/book", { signal }), [])
  const quote = useQuote(isAsked ? amount : null)
  // An id and not the offer itself: after a reload the same seller is found with the new price and
  // version.
  const [pickedId, setPicked] = useState<number | null>(null)
  /** What the service says of terms that were changed while they were read. */
  const [changed, setChanged] = useState("")
  // The message belongs to one seller's terms, so each change of the pick takes it away.
  const pick = (id: number | null) => {
    setPicked(id)
    setChanged("")
  }
  // Undefined also while a quote is loading. The pick is dropped only when a quote is there and
  // lacks the seller; setting state during the render is fine here, since the next pass finds no
  // id and stops.
  const picked = quote.data?.operators.find(({ user }) => user.id === pickedId)
  // The picked seller has left the offers. Without this their terms would open by themselves when they come back.
  if (pickedId !== null && quote.data && !picked) pick(null)
  // The rate of the quote goes first; that of the general list keeps the estimate on the screen
  // while a new quote is on its way.
  const rate = quote.data?.rub_per_usdt ?? book.data?.rub_per_usdt

  const [buy, busy] = useAction(async (offer: OperatorOffer, payer: Pick<BuyRequest, "payer_name" | "payer_bank">) => {
    // `terms` can be a plain true, because the sheet keeps its button disabled until the box is
    // ticked.
    const request: BuyRequest = { operator_id: offer.user.id, version: offer.version, amount_rub: amount, terms: true }
    try {
      // With `earlier` the order already existed, so the name and bank entered now are not the
      // ones it holds, and the toast says so.
      const { order, earlier } = await payOnce<BuyReply>("/api/p2p/buy", request, payer)
      if (earlier) toast("Сделка уже создана — с прежним именем и банком отправителя", "info", 6000)
      // Only a success clears the draft of the sum; after a failure it stays for another try.
      pick(null)
      setTyped("")
      onOpenDeal(order.id)
    } catch (error) {
      const { code } = error as ApiError
      // Awaited before the message is set, so the sheet already has the new terms when it explains
      // the change. Without an answer a reload would not tell whether the deal was made.
      if (isAnswered(error as ApiError)) await quote.reload()
      else onLost()
      // A changed offer is explained inside the sheet; other errors go on to the action hook.
      if (code !== "OFFER_CHANGED") throw error
      // Kept here and not in the sheet, which is built anew when, say, version 3 becomes 4, and
      // would lose it.
      setChanged((error as ApiError).message)
    }
  })

  // The estimate leaves out the seller's percentage: 1000 ₽ at a rate of 80 gives 12.5 coins.
  return (
    <div className={css.panel}>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children */}
      <label className={`card ${css.amount}`}>
        <span className="hint">Сумма в рублях</span>
        <span>
          <SumInput
            className={undefined}
            aria-label="Сумма в рублях"
            digits={2}
            value={typed}
            onChange={setTyped}
            placeholder="0"
            maxLength={12}
          />
          ₽
        </span>
        {rate && (
          <span className="hint">
            ≈ {amount > 0 ? fmtVlm(amount / rate) : "0"} {COIN} по курсу Rapira {fmtVlm(rate)} ₽ + процент продавца
          </span>
        )}
      </label>
      {isOver ? (
        <p className="notice">
          Одна сделка — не больше {fmtRubExact(maxDeal)}. Нужно больше — купите в несколько сделок.
        </p>
      ) : isAsked ? (
        <Offers
          offers={quote.data?.operators}
          error={quote.error}
          onRetry={quote.reload}
          onPick={({ user }) => pick(user.id)}
          empty={["Сейчас нет продавцов на эту сумму", "Попробуйте другую сумму или зайдите позже."]}
        />
      ) : (
        <>
          <h2 className="section-h">Продавцы на линии</h2>
          <Offers
            offers={book.data?.operators}
            error={book.error}
            onRetry={book.reload}
            onPick={() => toast("Введите сумму в рублях — покажем итог у каждого продавца", "info")}
            empty={[
              "Пока никого нет на линии",
              `Выставьте свои ${COIN} на продажу во вкладке «Продать» — и вы станете первым.`,
            ]}
          />
        </>
      )}
      {picked && (
        <TermsSheet
          // A new key for changed terms: they have to be read and agreed to anew.
          key={`${picked.user.id}/${picked.version}`}
          offer={picked}
          payMin={payMin}
          busy={busy}
          changed={changed}
          onClose={() => pick(null)}
          onBuy={(payer) => void buy(picked, payer)}
        />
      )}
    </div>
  )
}

interface OffersProps {
  /**
   * Undefined while nothing is loaded; an empty list means that nobody sells.
   */
  offers: OperatorOffer[] | undefined
  error: Error | undefined
  onRetry: () => void
  onPick: (offer: OperatorOffer) => void
  empty: [title: string, text: string]
}

function Offers({ offers, error, onRetry, onPick, empty: [title, text] }: OffersProps) {
  // Has to stand above the early returns, so that the hook runs in every render.
  const [shown, more] = useLongList(offers)
  // An error shows only while there are no offers to show.
  if (!offers) return <Waiting error={error} onRetry={onRetry} />
  if (offers.length === 0) return <Empty icon="users" title={title} text={text} />
  return (
    <div className="list">
      {shown.map((offer) => (
        <OperatorCard key={offer.user.id} op={offer} total={offer.total_rub} onPick={() => onPick(offer)} />
      ))}
      {more}
    </div>
  )
}

interface TermsProps {
  offer: OperatorOffer
  payMin: number
  busy: boolean
  changed: string
  onClose: () => void
  onBuy: (payer: Pick<BuyRequest, "payer_name" | "payer_bank">) => void
}

/**
 * Name and bank are drafts and outlive a rebuilt sheet; the consent is plain state and starts
 * unticked again.
 */
function TermsSheet({ offer, payMin, busy, changed, onClose, onBuy }: TermsProps) {
  const [name, setName] = useDraft("p2p_payer_name")
  const [bank, setBank] = useDraft("p2p_payer_bank")
  const [agreed, setAgreed] = useState(false)
  const total = fmtRubExact(offer.total_rub)
  const plain = { className: "input", spellCheck: false, autoCorrect: "off" }
  // Blank fields are sent as undefined and not as empty text: a name of two spaces is trimmed to
  // nothing and dropped.
  return (
    <Sheet open title="Условия продавца" onClose={onClose}>
      <div className={css.terms}>
        {changed && (
          <p className="notice" role="alert">
            {changed}
          </p>
        )}
        <div className={css.seller}>
          <Avatar user={offer.user} size={40} />
          <span>
            <b>@{offer.user.username}</b>
            <span className="hint">
              {offer.stats.deals ?? 0} сделок · {fmtVlm(offer.percent)}%
            </span>
          </span>
          <b>{total}</b>
        </div>
        <div className="card">
          <p>{offer.terms || "Продавец не указал особых условий."}</p>
        </div>
        <Field label="Имя отправителя, как в банке (поможет продавцу найти перевод)">
          <input
            {...plain}
            value={name}
            onChange={({ target }) => setName(target.value)}
            maxLength={80}
            placeholder="Анна С."
          />
        </Field>
        <Field label="Ваш банк">
          <input
            {...plain}
            value={bank}
            onChange={({ target }) => setBank(target.value)}
            maxLength={60}
            placeholder="Сбер, Т-Банк…"
          />
        </Field>
        <label className={css.agree}>
          <input type="checkbox" checked={agreed} onChange={({ target }) => setAgreed(target.checked)} />
          <span>Согласен с условиями продавца</span>
        </label>
        <p className="hint">
          После согласия монеты продавца заморозятся, и вы увидите реквизиты. На перевод — {payMin} мин. Переведите по
          условиям продавца и нажмите «Я оплатил».
        </p>
        <button
          type="button"
          className="btn primary block"
          disabled={!agreed || busy}
          onClick={() => onBuy({ payer_name: name.trim() || undefined, payer_bank: bank.trim() || undefined })}
        >
          {busy ? "…" : `Купить за ${total}`}
        </button>
      </div>
    </Sheet>
  )
}
