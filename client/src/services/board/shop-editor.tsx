/*
 * Shows the state of a seller's shop and sells or extends it by a month through a form in a sheet.
 * The same form and request serve a first opening, an extension and a change of words; what
 * differs is the text around them and the values the fields start from. The words live in a
 * payment draft rather than in plain state, and the payment is sent apart from them.
 */
import type { BoardFees, BoardSeller } from "@contract/board.ts"
import { useState } from "react"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { Field, Sheet, useToast } from "@/core/ui/kit.ts"
import { lookAgain, payOnce } from "@/wallet/shared/pay.ts"
import { PayForm } from "@/wallet/shared/pay-form.tsx"
import { Unanswered } from "@/wallet/shared/unanswered.tsx"
import { usePaymentDraft } from "@/wallet/shared/use-payment-draft.ts"
import css from "./board.module.css"
import { paying } from "./paying.ts"

interface Props {
  seller: BoardSeller
  fees: BoardFees | undefined
  onChanged: () => void
}

/** The seller's window under a link of its own. */
export function ShopEditor({ seller, fees, onChanged }: Props) {
  const { shop } = seller
  // Undefined until the fees are known: the card then leaves the price out and the form can't be
  // submitted.
  const price = fees?.shop_vlm_month
  const [isOpen, setOpen] = useState(false)
  const link = `${SITE_ORIGIN}/p/shop/@${seller.username}`
  return (
    <section className="card">
      <b>🏪 {shop?.title ?? "Магазин продавца"}</b>
      <p>
        {shop ? `Активен до ${formatDate(shop.until)} · ` : "Витрина с вашим @именем и ссылкой "}
        {link}
        {!shop && price !== undefined && ` — ${price} USDT VLM/мес`}
      </p>
      <button type="button" className="btn sm" onClick={() => setOpen(true)}>
        {shop ? "Продлить / изменить" : "Открыть магазин"}
      </button>
      <Sheet open={isOpen} title="Магазин продавца" onClose={() => setOpen(false)}>
        <ShopForm seller={seller} price={price} onClose={() => setOpen(false)} onChanged={onChanged} />
      </Sheet>
    </section>
  )
}

/**
 * Used both to pay and to look for an unanswered payment. The path and the empty body given to
 * `payOnce` and `Unanswered` must stay equal, or the form would look for a different payment than
 * the one it sent.
 */
const PATH = "/api/board/shop"

interface FormProps {
  seller: BoardSeller
  price: number | undefined
  onClose: () => void
  onChanged: () => void
}

function ShopForm({ seller, price, onClose, onChanged }: FormProps) {
  const toast = useToast()
  const { shop } = seller
  const { typed, type, pay } = usePaymentDraft<{ title: string; about: string }>("board_shop", Boolean(shop))
  // The shop's words stand in only for a field that is undefined in the draft. With a typed title
  // alone, the text still comes from the shop, and a field cleared by hand stays empty instead of
  // springing back.
  const { title = shop?.title ?? "", about = shop?.about ?? "" } = typed
  const [send, busy] = useAction(async () => {
    // A blank title is sent as undefined, but a blank text as an empty string, so the two aren't
    // interchangeable.
    const agreed = { title: title.trim() || undefined, about: about.trim(), expected_price: price }
    // Without the words: whoever changes them after a lost answer still pays once.
    const { earlier } = await pay(() => paying(payOnce(PATH, {}, agreed)).catch(lookAgain(onChanged)))
    // The payment turned out to be an earlier one, made with the words of that time. The words
    // typed now are put back into the draft, and the message tells the seller that the shop
    // doesn't have them yet.
    if (earlier) {
      type(typed)
      toast("Магазин уже оплачен — с прежним названием и текстом", "info", 6000)
    } else toast("Магазин активен", "success")
    // Reached in both cases, since either way the shop is paid for and the parent has to refresh.
    onClose()
    onChanged()
  })
  return (
    <PayForm className={css.page} inert={busy} onSubmit={send}>
      <Field label="Название">
        <input
          className="input"
          maxLength={60}
          placeholder={seller.display_name}
          value={title}
          onChange={({ target }) => type({ title: target.value })}
        />
      </Field>
      <Field label="О магазине">
        <textarea
          className="input"
          rows={3}
          maxLength={600}
          value={about}
          onChange={({ target }) => type({ about: target.value })}
        />
      </Field>
      {!busy && <Unanswered path={PATH} body={{}} />}
      <button type="submit" className="btn primary block" disabled={busy || price === undefined}>
        Оплатить {price ?? "—"} USDT VLM за 30 дней
      </button>
    </PayForm>
  )
}
