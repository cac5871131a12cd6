import { useState } from "react"
import { useFormDraft } from "@/conversation/shared/use-form-draft.ts"

const KEEP_MS = 60 * 60_000

/**
 * What was typed for a payment, over a closed sheet and a closed page. After an hour the form opens empty: an old sum, or
 * words for somebody else, could go out unseen.
 */
export function usePaymentDraft<T extends object>(name: string, untilClosed?: boolean) {
  type Kept = Partial<T & { at: number }>
  const [kept, change, drop] = useFormDraft<T & { at: number }>(name, untilClosed)
  const [openedAt] = useState(Date.now)
  const [onTheWay, setOnTheWay] = useState<Kept | null>(null)
  const isOld = (kept.at ?? 0) < openedAt - KEEP_MS
  const typed: Kept = onTheWay ?? (isOld ? {} : kept)

  const type = (next: Partial<T>) => {
    if (isOld) drop(kept)
    change({ ...next, at: Date.now() } as Kept)
  }
  /** Only a payment that failed is offered again: a form that is opened meanwhile would be sent a second time. */
  const pay = async <R>(request: () => Promise<R>): Promise<R> => {
    setOnTheWay(typed)
    drop(typed)
    try {
      return await request()
    } catch (error) {
      change(typed)
      throw error
    } finally {
      setOnTheWay(null)
    }
  }
  return { typed, type, pay }
}
