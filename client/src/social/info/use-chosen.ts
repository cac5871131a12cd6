import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"

/**
 * A setting that the server keeps: what was chosen is shown at once, and taken back with a toast when it is refused.
 * `keep` has to bring the new `kept`.
 */
export function useChosen<T>(kept: T, keep: (next: T) => Promise<unknown>) {
  const [chosen, setChosen] = useState<{ value: T } | null>(null)
  const [save, busy] = useAction(keep)
  const choose = (value: T) => {
    setChosen({ value })
    void save(value).then(() => setChosen(null))
  }
  return [chosen ? chosen.value : kept, choose, busy] as const
}
