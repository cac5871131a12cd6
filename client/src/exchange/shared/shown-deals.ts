const shown = new Map<number, number>()

/** The deal is on the screen, until what it returns is called. */
export function showDeal(id: number): () => void {
  shown.set(id, (shown.get(id) ?? 0) + 1)
  return () => void shown.set(id, shown.get(id)! - 1)
}

/** Whoever looks at a deal needs no notice about it, least of all one that covers its buttons. */
export const isDealShown = (id: unknown) => (shown.get(Number(id)) ?? 0) > 0
