/*
 * Lets a seller bid for a pinned place in the listing's top category. The sheet loads the auction
 * of that category, fills in the lowest accepted bid per day, and sends the bid with a number of
 * days as one payment. A failed payment hands `reload` to `lookAgain`, since the minimum may have
 * moved; a successful one closes the sheet and then tells the parent.
 */
import type { BoardListing, PinAuction } from "@contract/board.ts"
import { useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { digitsOnly } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Field, Row, Sheet, useToast, Waiting } from "@/core/ui/kit.ts"
import { fmtCoin, fmtVlm, fromMillionths, millionths, readSum } from "@/wallet/shared/money.ts"
import { lookAgain, payOnce } from "@/wallet/shared/pay.ts"
import { PayForm } from "@/wallet/shared/pay-form.tsx"
import { SumInput } from "@/wallet/shared/sum-field.tsx"
import css from "./board.module.css"
import { paying } from "./paying.ts"

interface Props {
  listing: BoardListing
  onClose: () => void
  onPinned: () => void
}

/** The auction for the first places of a top category. */
export function PinListingSheet({ listing: { id, parent, parent_title }, onClose, onPinned }: Props) {
  const toast = useToast()
  // Depends on the category alone: listings with the same `parent` share one auction.
  const { data, error, reload } = useLoad(
    (signal) => api<PinAuction>(`/api/board/pins/${parent}`, { signal }),
    [parent],
  )
  // Undefined means the field hasn't been touched, so it follows the minimum bid, also after a
  // reload. Once something is typed it stays, even an empty string, because `??` replaces only
  // null and undefined.
  const [typed, setTyped] = useState<string>()
  const [days, setDays] = useState("3")
  // A minimum of 1.5 appears as "1,5"; before the auction has loaded the text is empty.
  const bidText = typed ?? String(data?.min_bid_day ?? "").replace(".", ",")
  // Text that can't be read as a sum counts as 0, which keeps the submit button disabled while the
  // minimum is above zero.
  const bid = readSum(bidText) ?? 0
  // An emptied field gives 0 and fails the `count >= 1` check. The total on the button is
  // multiplied in millionths to avoid rounding errors of fractions: 1.5 a day for 3 days is
  // 1500000 × 3 = 4500000, shown as 4.5.
  const count = Number(days)

  const [pin, busy] = useAction(async () => {
    // Somebody may have bid more meanwhile.
    await paying(payOnce(`/api/board/listings/${id}/pin`, { bid_day: bid, days: count })).catch(lookAgain(reload))
    toast("Закреплено", "success")
    onClose()
    onPinned()
  })

  return (
    <Sheet open title={`Закрепить в «${parent_title}»`} onClose={onClose}>
      {!data ? (
        <Waiting error={error} onRetry={reload} />
      ) : (
        <PayForm className={css.page} onSubmit={pin}>
          <p className="hint">
            {data.slots} места в категории.{" "}
            {data.full
              ? `Все заняты — ставка выше ${fmtCoin(data.min_bid_day)}/день вытеснит самую низкую (ей вернут неиспользованные дни).`
              : `Свободно: ${data.slots - data.active.length}. Минимум ${fmtCoin(data.min_bid_day)}/день.`}{" "}
            USDT VLM списываются за каждый прошедший день.
          </p>
          {data.active.length > 0 && (
            <div className="list">
              {data.active.map((pin) => (
                <Row
                  key={pin.id}
                  title={pin.title}
                  sub={`${fmtCoin(pin.bid_day)}/день · до ${formatDate(pin.until)}`}
                />
              ))}
            </div>
          )}
          <Field label="Ставка, USDT VLM/день">
            <SumInput digits={2} value={bidText} onChange={setTyped} />
          </Field>
          <Field label={`Дней (до ${data.max_days})`}>
            <input
              className="input"
              inputMode="numeric"
              value={days}
              onChange={({ target }) => setDays(digitsOnly(target.value))}
            />
          </Field>
          <button
            type="submit"
            className="btn primary block"
            disabled={busy || !(bid >= data.min_bid_day) || !(count >= 1)}
          >
            Закрепить за {fmtVlm(fromMillionths(millionths(bid) * count))} USDT VLM
          </button>
        </PayForm>
      )}
    </Sheet>
  )
}
