/*
 * Sells one listing: the person picks a quantity, sees price, fee and total, confirms and pays.
 * The quote from the parent holds both the quantity and its price. Pressing the buy button copies
 * quantity, listing version and total into asked, the dialog shows that sum, and buy sends these
 * same values even if a newer quote has arrived. Success hands the deal's number to onBought,
 * while a failure asks the parent to reload and may lead to a top-up. Reporting the listing has
 * its own state and doesn't touch the purchase.
 */
import type { BoardBuyRequest, BoardListing, BoardOrderReply } from "@contract/board.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Confirm, useToast } from "@/core/ui/kit.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { fmtCoin, fmtVlm, upToCents } from "@/wallet/shared/money.ts"
import { needVlm, topUpOrThrow } from "@/wallet/shared/need-vlm.ts"
import { isUnanswered, payOnce } from "@/wallet/shared/pay.ts"
import { Unanswered } from "@/wallet/shared/unanswered.tsx"
import css from "./board.module.css"
import { LISTING_REPORT_REASONS } from "./board-texts.ts"
import listingCss from "./listing.module.css"
import { buyPath, type Quote } from "./use-quote.ts"

/**
 * Upper bound for one purchase: of 120 in stock the person can choose up to 50, of 7 up to 7.
 */
const MOST_UNITS = 50

interface Props {
  listing: BoardListing
  quote: Quote
  reload: () => Promise<void>
  /** Gets the deal of the purchase. */
  onBought: (dealId: number) => void
}

export function BuyBlock({ listing, quote, reload, onBought }: Props) {
  const { id, version, kind, stock } = listing
  // While data is undefined the price rows show "…" and the buy button is off. The fee rate comes
  // in hundredths of a percent, so a fee_bps of 250 is shown as 2.5%.
  const { qty, setQty, data, error } = quote
  const path = buyPath(listing)
  const toast = useToast()
  /** What the person is asked to confirm: a price that comes later isn't agreed to, nor are other words. */
  const [asked, setAsked] = useState<Required<BoardBuyRequest> | null>(null)
  // A missing stock counts as 0. If 3 were chosen and 1 is left, most is 1 but the larger of the
  // two is still 3, so the buttons stay: plus is off and minus leads back down.
  const most = Math.min(stock ?? 0, MOST_UNITS)
  // The quantity can be changed also when others have bought so much that less is left than was chosen.
  const canChoose = kind === "instant" && Math.max(most, qty) > 1

  // The quantity is split from the agreed version and price because, with the path, it identifies
  // the purchase: isUnanswered and Unanswered are given the same path and { qty }. Changing that
  // body in one place means changing it in all three.
  const [buy, busy] = useAction(async ({ qty, ...agreed }: BoardBuyRequest) => {
    try {
      const { order, earlier } = await payOnce<BoardOrderReply>(path, { qty }, agreed)
      const isThere = order.status === "delivered"
      if (earlier) toast("Уже оплачено — по прежнему объявлению. Проверьте сделку", "info", 6000)
      else toast(isThere ? "Оплачено — товар в карточке сделки" : "Оплачено — USDT VLM у гаранта", "success")
      // The next purchase starts from a single unit again.
      setQty(1)
      onBought(order.escrow_id)
    } catch (failure) {
      // Its price, stock or words may be others by now.
      void reload()
      // The line below runs only if this call returns instead of throwing. The error thrown there
      // names the missing sum, taken from the failure's need.
      topUpOrThrow(failure, { reason: "Покупка на Доске" })
      throw new Error(`Не хватает ${fmtCoin(upToCents((failure as { need?: number }).need))}`)
    } finally {
      // Closes the dialog after success and failure alike. Another try needs a new press of the
      // buy button, which takes the price of that moment.
      setAsked(null)
    }
  })
  // What is out of stock now may be what the person has bought without hearing of it: the next press tells.
  const canBuy = data !== undefined && (data.available || isUnanswered(path, { qty }))

  return (
    <section className={css.group}>
      {canChoose && (
        <fieldset className={listingCss.qty} aria-label="Количество">
          <span>Количество</span>
          <button
            type="button"
            className="btn sm"
            disabled={qty <= 1}
            aria-label="Меньше"
            onClick={() => setQty(qty - 1)}
          >
            −
          </button>
          <output>{qty}</output>
          <button
            type="button"
            className="btn sm"
            disabled={qty >= most}
            aria-label="Больше"
            onClick={() => setQty(qty + 1)}
          >
            +
          </button>
        </fieldset>
      )}
      {error ? (
        <p className="error">{error.message}</p>
      ) : (
        <Facts
          boxed
          of={[
            { label: `Товар${qty > 1 ? ` × ${qty}` : ""}`, value: data ? fmtCoin(data.amount_vlm) : "…" },
            {
              label: `Комиссия Доски${data ? ` ${data.fee_bps / 100}%` : ""}`,
              value: data ? fmtCoin(data.fee_vlm) : "…",
            },
            { label: "Итого", value: data ? fmtCoin(data.total_vlm) : "…", look: "total" },
            { label: "В рублях", value: data ? data.price_rub !== null && `≈ ${fmtVlm(data.price_rub)} ₽` : "…" },
          ]}
        />
      )}
      {!busy && <Unanswered path={path} body={{ qty }} />}
      <button
        type="button"
        className="btn primary block"
        disabled={!canBuy || error !== undefined || busy}
        onClick={() => data && setAsked({ qty, version, expected_price: data.total_vlm })}
      >
        {!data
          ? "…"
          : !canBuy
            ? "Нет в наличии"
            : data.need_vlm > 0
              ? `Купить — не хватает ${fmtCoin(upToCents(data.need_vlm))}`
              : `Купить за ${fmtCoin(data.total_vlm)}`}
      </button>
      {data && data.need_vlm > 0 && (
        <button
          type="button"
          className="btn amber block"
          onClick={() => needVlm({ need: data.need_vlm, amount: data.total_vlm }, { reason: "Покупка на Доске" })}
        >
          Пополнить USDT VLM за ₽ или USDT
        </button>
      )}
      <Report id={id} />
      <Confirm
        open={asked !== null}
        title="Подтвердите покупку"
        text={`${fmtCoin(asked?.expected_price)} будут зарезервированы у гаранта. ${nextStep(listing)} Деньги уйдут продавцу только после вашего подтверждения.`}
        confirmLabel={busy ? "…" : "Оплатить"}
        onConfirm={() => asked && void buy(asked)}
        onCancel={() => {
          // While a payment is under way this closes the dialog but doesn't stop the request, and
          // the toast says so.
          setAsked(null)
          if (busy) toast("Оплата уже отправлена — дождитесь ответа")
        }}
      />
    </section>
  )
}

/**
 * The sentence in the confirmation that tells how the goods arrive. A manual listing without
 * delivery_hours is given 24 hours, one with 6 says 6, and a kind that is neither instant nor
 * manual gets the wording for a service.
 */
function nextStep({ kind, delivery_hours = 24 }: BoardListing): string {
  if (kind === "instant") return "Товар откроется сразу в карточке сделки."
  if (kind === "manual") return `Продавец передаст товар в чате в течение ${delivery_hours} ч.`
  return "Продавец выполнит работу поэтапно."
}

function Report({ id }: { id: number }) {
  const toast = useToast()
  const [isOpen, setOpen] = useState(false)
  // Starts with the first reason, "scam", so there is a value to send even if no chip is pressed.
  // The type is widened to string, as it would otherwise be inferred as that one literal and
  // setReason would refuse the other keys.
  const [reason, setReason] = useState<string>(LISTING_REPORT_REASONS[0][0])
  // A failed call skips the toast and the closing, so the dialog stays open with the chosen
  // reason.
  const [send] = useAction(async () => {
    await api(`/api/board/listings/${id}/report`, { method: "POST", body: { reason } })
    toast("Жалоба отправлена", "success")
    setOpen(false)
  })
  return (
    <>
      <button type="button" className={listingCss.quiet} onClick={() => setOpen(true)}>
        Пожаловаться
      </button>
      <Confirm
        open={isOpen}
        title="Жалоба на объявление"
        text="Модератор проверит объявление. Ложные жалобы ограничиваются."
        confirmLabel="Отправить"
        danger
        onConfirm={() => void send()}
        onCancel={() => setOpen(false)}
      >
        <fieldset className={`chips ${css.wrap}`} aria-label="Причина">
          {LISTING_REPORT_REASONS.map(([key, label]) => (
            <button key={key} type="button" aria-pressed={key === reason} onClick={() => setReason(key)}>
              {label}
            </button>
          ))}
        </fieldset>
      </Confirm>
    </>
  )
}
