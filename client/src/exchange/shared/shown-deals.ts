const shown = new Map<number, number>()
const notices = new Map<number, AbortController>()

/** The deal is on the screen, until what it returns is called. */
export function showDeal(id: number): () => void {
  shown.set(id, (shown.get(id) ?? 0) + 1)
  notices.get(id)?.abort()
  return () => void shown.set(id, shown.get(id)! - 1)
}

/** Whoever looks at a deal needs no notice about it, least of all one that covers its buttons. */
export const isDealShown = (id: unknown) => (shown.get(Number(id)) ?? 0) > 0

/** For a notice about the deal: over when somebody looks at it, or when the next one comes. */
export function untilShown(id: unknown): AbortSignal | undefined {
  if (!id) return
  notices.get(Number(id))?.abort()
  const notice = new AbortController()
  notices.set(Number(id), notice)
  return notice.signal
}
