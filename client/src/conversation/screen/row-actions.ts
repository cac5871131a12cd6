import type { RowActions } from "../render/message-row.tsx"

/** What the rows of the open chat offer: the same object until the reader's rights change. */
export function useRowActions(): RowActions {
  return {}
}
