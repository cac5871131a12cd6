import { useState } from "react"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"

const KEEP_MS = 60 * 60_000

/** What this page is paying now. A form that is opened meanwhile is empty: it would be sent a second time. */
const underway = new Set<string>()

/**
 * What was typed for a payment, over a closed sheet and a closed page. After an hour the form opens empty: an old sum, or
 * words for somebody else, could go out unseen.
 */
export function usePaymentDraft<T extends object>(name: string, untilClosed?: boolean) {
  type Kept = Partial<T & { at: number }>
  const [kept, change, drop] = useFormDraft<T & { at: number }>(name, untilClosed)
  const [hourAgo] = useState(() => Date.now() - KEEP_MS)
  const [since] = useState(underway.has(name) ? hourAgo + KEEP_MS : hourAgo)
  const [onTheWay, setOnTheWay] = useState<Kept | null>(null)
  const isOld = (kept.at ?? 0) < since
  const typed: Kept = onTheWay ?? (isOld ? {} : kept)

  const type = (next: Partial<T>) => {
    if (isOld) drop(kept)
    change({ ...next, at: Date.now() } as Kept)
  }
  /** Kept until it is paid: the page may be closed before. */
  const pay = async <R>(request: () => Promise<R>): Promise<R> => {
    setOnTheWay(typed)
    underway.add(name)
    try {
      const paid = await request()
      drop(typed)
      return paid
    } finally {
      underway.delete(name)
      setOnTheWay(null)
    }
  }
  return { typed, type, pay }
}
