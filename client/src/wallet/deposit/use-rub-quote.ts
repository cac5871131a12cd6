import type { DepositQuote } from "@contract/deposits.ts"
import { useEffect } from "react"
import { sleep } from "@/core/base/async.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { readSum } from "../shared/money.ts"
import { usePaymentDraft } from "../shared/use-payment-draft.ts"

export type Unit = "rub" | "vlm"

const TYPING_MS = 300
const RETRY_MS = 3000

export type RubQuoteState = ReturnType<typeof useRubQuote>

/** The sum of a new request, and what the service says to it. */
export function useRubQuote(methodKey: string, need: number) {
  const draft = usePaymentDraft<{ unit: Unit; text: string; other: string }>(`topup_${methodKey}_${need}`)
  const { unit = need > 0 ? "vlm" : "rub", text = need > 0 ? String(Math.ceil(need)) : "", other } = draft.typed
  const amount = readSum(text) ?? 0
  const asked = `method=${methodKey}&${unit}=${amount}`
  const { data, error, reload } = useLoad(
    async (signal) => {
      await sleep(TYPING_MS, signal)
      return { asked, quote: await api<DepositQuote>(`/api/vlm/deposit/rub/quote?${asked}`, { signal }) }
    },
    [asked],
  )
  useEffect(() => {
    if (!error) return
    const timer = setTimeout(reload, RETRY_MS)
    return () => clearTimeout(timer)
  }, [error, reload])

  const terms = data?.quote
  // A quote for another sum than the one in the field doesn't count: the person would pay that other sum.
  const quote = terms && data.asked === asked && terms.rub > 0 && terms.vlm > 0 ? terms : null
  const { min_rub, max_rub } = terms ?? {}
  const isWithin = quote !== null && quote.rub >= (min_rub || 0) && quote.rub <= (max_rub || Number.POSITIVE_INFINITY)

  return {
    unit,
    text,
    amount,
    quote,
    /** Rate and limits, which don't depend on the sum. */
    terms,
    error,
    canOrder: isWithin,
    isOutside: quote !== null && !isWithin,
    /** Asks for the request that was typed here. */
    pay: draft.pay,
    type: (text: string) => draft.type({ text, other: "" }),
    choose(next: Unit) {
      if (next === unit) return
      // Back in the first unit stands what was typed there. Without a quote the other one begins empty: the same digits
      // would be another sum.
      draft.type({ unit: next, text: other || (quote ? String(quote[next]) : ""), other: text })
    },
    preset(rub: number) {
      draft.type({ unit: "rub", text: String(rub), other: "" })
    },
  }
}
