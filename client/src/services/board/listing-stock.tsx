import type { StockAddedReply, StockReply } from "@contract/board.ts"
import { useState } from "react"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { IconBtn, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./board.module.css"
import editorCss from "./editor.module.css"
import { itemsIn, withoutItems } from "./listing-form.ts"

/** What is typed and not in stock yet, by listing. These are passwords: nothing of them is stored. */
const typedItems = new Map<number, string>()
/** A form that is opened again after a lost answer must not add the same a second time. */
let once = oneEffect()
onAccountWipe(() => {
  typedItems.clear()
  once = oneEffect()
})
askBeforeLoss(() => typedItems.size > 0)

const pathOf = (listingId: number) => `/api/board/listings/${listingId}/secrets`

export type TypedStock = ReturnType<typeof useTypedStock>

/** The goods that are written down, before they are in stock. */
export function useTypedStock(listingId: number) {
  const path = pathOf(listingId)
  const toast = useToast()
  const [text, setText] = useState(() => typedItems.get(listingId) ?? "")
  const type = (next: string) => {
    if (next) typedItems.set(listingId, next)
    else typedItems.delete(listingId)
    setText(next)
  }
  const add = async () => {
    const secrets = itemsIn(text)
    if (secrets.length === 0) return
    const { added, stock } = await once([path, secrets], (idemKey) =>
      api<StockAddedReply>(path, { method: "POST", body: { secrets }, idemKey }),
    )
    toast(`Добавлено ${added}, в наличии ${stock}`, "success")
    type(withoutItems(typedItems.get(listingId) ?? "", secrets))
  }
  return { text, type, add }
}

interface Props {
  listingId: number
  typed: TypedStock
}

/** The goods themselves, one a line; each goes to one buyer. */
export function ListingStock({ listingId, typed: { text, type, add: addTyped } }: Props) {
  const path = pathOf(listingId)
  const { data, reload, setData } = useLoad((signal) => api<StockReply>(path, { signal }), [path], {
    on: ["board:listing"],
  })
  const [add, adding] = useAction(async () => {
    await addTyped()
    void reload()
  })
  const [remove, removing] = useAction(async (id: number) => {
    await api(`${path}/${id}`, { method: "DELETE" })
    // Whoever writes the removed item down once more wants it back in stock: that must not pass for a repeated press.
    once = oneEffect()
    setData((old) => ({ secrets: old?.secrets.filter((item) => item.id !== id) ?? [] }))
  })
  return (
    <section className={css.group}>
      <h4 className="section-h">Склад товаров · в наличии {data?.secrets.filter(({ sold }) => !sold).length ?? "…"}</h4>
      <textarea
        className="input"
        rows={4}
        aria-label="Товары"
        placeholder={"Каждый товар — с новой строки:\nlogin:password\nXXXX-YYYY-ZZZZ"}
        {...VERBATIM}
        value={text}
        onChange={({ target }) => type(target.value)}
      />
      <button type="button" className="btn" disabled={adding || !text.trim()} onClick={() => void add()}>
        Добавить
      </button>
      <p className="hint">
        Хранятся в зашифрованном виде; покупатель получает товар в карточке сделки сразу после оплаты.
      </p>
      {data && data.secrets.length > 0 && (
        <ul className={editorCss.stock}>
          {data.secrets.map(({ id, preview, sold, order_id }) => (
            <li key={id}>
              <code>{preview}</code>
              {sold ? (
                <span className="chip">продан · заказ #{order_id}</span>
              ) : (
                <IconBtn name="trash" size={16} title="Удалить" disabled={removing} onClick={() => void remove(id)} />
              )}
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
