/*
 * Shows a seller one of their own listings and offers the actions its status allows. Pausing,
 * deleting and the paid boosts go through the shared `run`, while publishing has its own
 * `publish`, because its reply can carry a bad outcome that needs its own message. The card keeps
 * no copy of the listing: after a change it calls `onChanged` and relies on the parent to pass a
 * new `l`. Pinning is left to a separate sheet, which the card only opens and closes.
 */
import type { BoardFees, BoardListing } from "@contract/board.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { askConfirm, IconBtn, useToast } from "@/core/ui/kit.ts"
import { COIN } from "@/wallet/shared/money.ts"
import { lookAgain, payOnce } from "@/wallet/shared/pay.ts"
import css from "./board.module.css"
import { ListingChip, ListingPrice } from "./board-bits.tsx"
import { kindLabel, outOfStock } from "./board-texts.ts"
import { paying } from "./paying.ts"
import { PinListingSheet } from "./pin-listing-sheet.tsx"
import { publishListing } from "./publish-listing.ts"

interface Props {
  l: BoardListing
  /**
   * Undefined until the fees are known, which keeps the bump and highlight buttons disabled.
   */
  fees: BoardFees | undefined
  onEdit: () => void
  onChanged: () => void
  onOpen: (listing: BoardListing) => void
}

/** An own listing with what can be done to it. */
export function MyListingCard({ l, fees, onEdit, onChanged, onOpen }: Props) {
  const { id, status, title, pinned, stock, moderation_note } = l
  const toast = useToast()
  const [isPinning, setPinning] = useState(false)
  const path = `/api/board/listings/${id}`
  // One runner for several buttons, so a single `busy` blocks them together. If `action` rejects,
  // neither the toast nor `onChanged` is reached.
  const [run, busy] = useAction(async (action: () => Promise<unknown>) => {
    await action()
    toast("Готово", "success")
    onChanged()
  })
  const [publish, publishing] = useAction(async () => {
    const answer = await publishListing(id)
    // Null means the seller declined the price of a paid place: nothing changed, so there is no
    // toast and no refresh.
    if (!answer) return
    const next = answer.listing
    // Has to come before the checks below: the request went through and the status may have
    // changed even when one of them throws, and a throw would skip the refresh.
    onChanged()
    // A successful reply can still bring back a listing that isn't on sale. Throwing sends the
    // reason down the failure path of `useAction` and keeps the success toast away.
    if (next.status === "removed") throw new Error(`Снято: ${next.moderation_note ?? ""}`)
    if (next.status === "sold_out") throw new Error(outOfStock(l.kind))
    toast("Готово", "success")
  })
  // `suffix` ends the listing's path, so "bump" on listing 7 posts to
  // `/api/board/listings/7/bump`. The price comes from the same render as the confirmation text,
  // so the sum agreed to is the sum sent as `expected_price`.
  const pay = (suffix: string, price: number | undefined) => {
    const payment = () => paying(payOnce(`${path}/${suffix}`, {}, { expected_price: price }))
    void run(() => payment().catch(lookAgain(onChanged)))
  }
  // `then` runs only after a yes and isn't awaited; a refusal leaves everything as it was.
  const ask = async (question: { title: string; text: string; danger?: boolean }, then: () => void) => {
    if (await askConfirm({ ...question, confirmLabel: "Подтвердить" })) then()
  }
  const remove = {
    title: "Удалить объявление",
    text: "Объявление будет снято. Активные заказы по нему продолжат идти через гаранта.",
    danger: true,
  }
  const isActive = status === "active"
  // "sold_out" stands both here and in `canPause`, so such a listing gets both buttons. A draft
  // can only be published, one in review only paused, and a removed one shows no buttons at all.
  const canPublish = status === "draft" || status === "paused" || status === "sold_out"
  const canPause = isActive || status === "review" || status === "sold_out"
  const button = (label: string, onClick: () => void, isOff = false) => (
    <button type="button" className="btn sm" disabled={busy || publishing || isOff} onClick={onClick}>
      {label}
    </button>
  )

  return (
    <article className={css.entry}>
      <div className={css.entryHead}>
        <button type="button" onClick={() => onOpen(l)}>
          {pinned && "📌 "}
          {title}
        </button>
        <span>
          <ListingPrice l={l} />
          <ListingChip status={status} />
        </span>
      </div>
      <small>
        {l.category_title} · {kindLabel(l.kind)}
        {stock !== null && ` · ${stock} шт.`} · 👁 {l.views} · продаж {l.sales}
      </small>
      {moderation_note && <p className={cls(css.note, status === "removed" && css.bad)}>{moderation_note}</p>}
      {status !== "removed" && (
        <div className={css.buttons}>
          {canPublish && button("Опубликовать", () => void publish())}
          {button("Изменить", onEdit)}
          {canPause && button("Приостановить", () => void run(() => api(`${path}/pause`, { method: "POST" })))}
          {isActive && (
            <>
              {/* Nobody agrees to a price that isn't known yet. */}
              {button(
                "Поднять",
                () =>
                  void ask(
                    { title: "Поднять объявление", text: `${fees?.bump_vlm} ${COIN} — в топ категории на 24 ч.` },
                    () => pay("bump", fees?.bump_vlm),
                  ),
                !fees,
              )}
              {button(
                "✨ Выделить",
                () =>
                  void ask({ title: "Выделить цветом", text: `${fees?.highlight_vlm} ${COIN} за 7 дней.` }, () =>
                    pay("highlight", fees?.highlight_vlm),
                  ),
                !fees,
              )}
              {button("Закрепить", () => setPinning(true))}
            </>
          )}
          <IconBtn
            name="trash"
            size={18}
            title="Удалить"
            className={css.bin}
            disabled={busy}
            onClick={() => void ask(remove, () => void run(() => api(path, { method: "DELETE" })))}
          />
        </div>
      )}
      {isPinning && <PinListingSheet listing={l} onClose={() => setPinning(false)} onPinned={onChanged} />}
    </article>
  )
}
