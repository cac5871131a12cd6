import type { Requested } from "@contract/common.ts"
import { useEffect } from "react"
import { forgetPayment } from "./pay.ts"

/** For the screen of what a payment has made: whoever sees it knows that they have paid, though no answer came. */
export function useMadePayment(made: Requested | undefined): void {
  const key = made?.idempotency_key
  useEffect(() => {
    if (key) forgetPayment(key)
  }, [key])
}
