import type { BoardBuyRequest, BoardListing, BoardOrderReply, BoardQuote } from "@contract/board.ts"
import { useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { openPayments } from "@/wallet/shared/pay.ts"

export const buyPath = ({ id }: BoardListing) => `/api/board/listings/${id}/buy`

/** After a lost answer the same quantity stands there when the listing is opened again: any other is another purchase. */
const firstQty = (listing: BoardListing) =>
  openPayments<BoardBuyRequest, BoardOrderReply>(buyPath(listing))[0]?.body.qty ?? 1

export interface Quote {
  qty: number
  setQty: (qty: number) => void
  /** The quote for the chosen quantity, never that for another one. */
  data: BoardQuote | undefined
  error: Error | undefined
  reload: () => Promise<void>
}

/** What so many units cost the person now. `off`: their own listing has no price for them. */
export function useQuote(listing: BoardListing, off: boolean): Quote {
  const [qty, setQty] = useState(() => firstQty(listing))
  const { data, error, reload } = useLoad(
    async (signal) => {
      if (off) return null
      return { qty, quote: await api<BoardQuote>(`/api/board/listings/${listing.id}/quote?qty=${qty}`, { signal }) }
    },
    [qty, listing, off],
    // After a top-up nothing is missing any more.
    { on: ["vlm:updated"] },
  )
  return { qty, setQty, data: data?.qty === qty ? data.quote : undefined, error, reload }
}
