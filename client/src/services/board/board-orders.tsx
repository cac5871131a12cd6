/*
 * Lists the orders of one side, buyer or seller, and opens two things over the list: the escrow
 * deal of an order and a dialog to review it. What is open is kept as a deal number and as an
 * order object, with null for closed. The orders themselves are props, so both the deal view and
 * the dialog report through onChanged and leave the loading to the parent. A review is written as
 * a draft under the order's own key and sent with an idempotency key.
 */
import type { BoardOrder } from "@contract/board.ts"
import { useState } from "react"
import { formatWhen } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Confirm, Empty, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { OtherSide, StatusChip } from "../deals/deal-bits.tsx"
import { DealView } from "../deals/deal-view.tsx"
import css from "./board.module.css"
import { Stars } from "./board-bits.tsx"
import { kindLabel } from "./board-texts.ts"

interface Props {
  items: BoardOrder[]
  side: "buyer" | "seller"
  onChanged: () => void
  onOpenListing: (id: number) => void
}

/**
 * Title and text of an empty list by side. They are read by position, so the order within each
 * pair matters.
 */
const NOTHING = {
  buyer: ["Покупок пока нет", "Всё, что вы купите на Доске, появится здесь вместе с товаром и сделкой гаранта."],
  seller: ["Продаж пока нет", "Заказы покупателей появятся здесь."],
}

/** What the person has bought, or sold, each with its deal. */
export function BoardOrders({ items, side, onChanged, onOpenListing }: Props) {
  // The number of the deal, taken from escrow_id, and not the order's own id, which the list shows
  // after "#".
  const [deal, setDeal] = useState<number | null>(null)
  // Keeps the clicked order itself rather than its id, because closing compares by identity. If a
  // reload brings new objects in items, this one stays the same until the dialog closes, so the
  // comparison still holds.
  const [reviewed, setReviewed] = useState<BoardOrder | null>(null)
  const [title, text] = NOTHING[side]
  // Has to stand after the hooks, which React needs in the same order on each render. With no
  // items, the deal view and the dialog aren't rendered either.
  if (items.length === 0) return <Empty icon="coin" title={title} text={text} />
  // Decides whose name stands on an order: the buyer's list shows the seller, and the seller's
  // list the buyer. The button that speaks of opening the goods needs has_secret as well.
  const isBuyer = side === "buyer"
  return (
    <>
      <ul className={css.page}>
        {items.map((order) => {
          const { id, listing, qty, seller, buyer, created_at, review, amount_vlm, status } = order
          return (
            <li key={id} className={css.entry}>
              <div className={css.entryHead}>
                <b>
                  #{id} · {listing.title}
                  {qty > 1 && ` × ${qty}`}
                </b>
                <span>
                  {fmtCoin(amount_vlm)}
                  <StatusChip status={status} />
                </span>
              </div>
              <OtherSide side={isBuyer ? seller : buyer} isSeller={isBuyer} />
              <small>
                {kindLabel(listing.kind)} · {formatWhen(created_at)}
              </small>
              {review && (
                <p>
                  <Stars n={review.rating} /> {review.text}
                </p>
              )}
              <div className={css.buttons}>
                <button type="button" className="btn primary sm" onClick={() => setDeal(order.escrow_id)}>
                  {isBuyer && order.has_secret ? "🔑 Открыть товар и сделку" : "Сделка гаранта"}
                </button>
                <button type="button" className="btn sm" onClick={() => onOpenListing(listing.id)}>
                  Объявление
                </button>
                {order.can_review && (
                  <button type="button" className="btn sm" onClick={() => setReviewed(order)}>
                    ⭐ Оставить отзыв
                  </button>
                )}
              </div>
            </li>
          )
        })}
      </ul>
      <DealView id={deal} onClose={() => setDeal(null)} onChanged={onChanged} />
      {reviewed && (
        <ReviewDialog
          key={reviewed.id}
          order={reviewed}
          // A late answer must not close the review that was opened since.
          onClose={() => setReviewed((now) => (now === reviewed ? null : now))}
          onSent={onChanged}
        />
      )}
    </>
  )
}

interface ReviewProps {
  order: BoardOrder
  onClose: () => void
  /**
   * Called after each attempt, failed ones included, while onClose follows a success or a cancel.
   */
  onSent: () => void
}

function ReviewDialog({ order: { id, listing }, onClose, onSent }: ReviewProps) {
  const toast = useToast()
  const once = useOneEffect()
  // Starts at 5, and the buttons set 1 to 5, so there is no state without a rating to check before
  // sending.
  const [rating, setRating] = useState(5)
  // One draft per order: the texts for orders 7 and 8 lie under board_review_7 and board_review_8
  // and don't mix.
  const [text, setText] = useDraft(`board_review_${id}`)
  const [send] = useAction(async () => {
    const body = { rating, text: text.trim() || undefined }
    try {
      // The idempotency key comes from once, which is also given the body, and travels with the
      // request so that a repeat can be told from a second review.
      await once(body, (idemKey) => api(`/api/board/orders/${id}/review`, { method: "POST", body, idemKey }))
    } finally {
      // After a lost answer, too: the review may have been saved.
      onSent()
    }
    // A failed call throws past these three steps, so the dialog and the typed text stay for
    // another try.
    toast("Спасибо за отзыв", "success")
    // Empties the draft of this order, or the text already sent would remain under its key.
    setText("")
    onClose()
  })
  return (
    <Confirm
      open
      title="Отзыв о покупке"
      text={`«${listing.title}» — как всё прошло?`}
      confirmLabel="Отправить"
      onConfirm={() => void send()}
      onCancel={onClose}
    >
      <fieldset className={`chips ${css.rate}`} aria-label="Оценка">
        {[1, 2, 3, 4, 5].map((stars) => (
          <button key={stars} type="button" aria-pressed={stars === rating} onClick={() => setRating(stars)}>
            {"★".repeat(stars)}
          </button>
        ))}
      </fieldset>
      <textarea
        className="input"
        rows={3}
        maxLength={1000}
        aria-label="Отзыв"
        placeholder="Что понравилось, что нет"
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
    </Confirm>
  )
}
