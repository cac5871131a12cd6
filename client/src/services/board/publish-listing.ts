/*
 * Publishes a listing, first without any agreed price, and asks the seller only when the server
 * answers that the place must be paid for.
 */
import type { BoardListingReply } from "@contract/board.ts"
import type { ApiError } from "@/core/net/api.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { COIN } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
import { paying } from "./paying.ts"

/** Without a free place left the seller first hears what another one costs. Null: they don't want it. */
export async function publishListing(id: number): Promise<BoardListingReply | null> {
  const send = (agreed?: object) => paying(payOnce<BoardListingReply>(`/api/board/listings/${id}/publish`, {}, agreed))
  let price: number
  try {
    return await send()
  } catch (error) {
    // Only a PAID_PLACE failure that names its amount leads to the question; any other goes on to
    // the caller.
    const { code, amount } = error as ApiError
    if (code !== "PAID_PLACE" || amount === undefined) throw error
    price = amount
  }
  const isSure = await askConfirm({
    title: "Опубликовать объявление",
    text: `Бесплатные места заняты. Размещение — ${price} ${COIN} за 30 дней.`,
    confirmLabel: "Подтвердить",
  })
  // The second attempt carries the very price shown in the question.
  return isSure ? send({ expected_price: price }) : null
}
