import { useCallback, useRef, useState } from "react"
import { reasonOf } from "../base/format.ts"
import { useToast } from "../ui/kit.ts"

/** Failures the person caused themselves by saying no: they need no toast. */
const SILENT = new Set(["CANCELLED", "PASSWORD_CANCELLED", "STAFF_CANCELLED"])

export function tellFailure(tell: (text: string, kind: "error") => void, error: unknown): void {
  const { code, name } = error as { code?: string; name?: string }
  if (name !== "AbortError" && !SILENT.has(code ?? "")) tell(reasonOf(error), "error")
}

/**
 * `const [save, busy] = useAction(async () => { … })`: a second press while it runs does nothing, a failure is shown
 * in a toast, or by `tell`. The promise tells whether the action succeeded.
 */
export function useAction<A extends unknown[]>(
  action: (...args: A) => Promise<unknown>,
  tell?: (text: string) => void,
): [run: (...args: A) => Promise<boolean>, busy: boolean] {
  const toast = useToast()
  const [busy, setBusy] = useState(false)
  const running = useRef(false)
  const current = useRef({ action, tell })
  current.current = { action, tell }

  const run = useCallback(
    async (...args: A) => {
      if (running.current) return false
      running.current = true
      setBusy(true)
      try {
        await current.current.action(...args)
        return true
      } catch (error) {
        tellFailure(current.current.tell ?? toast, error)
        return false
      } finally {
        running.current = false
        setBusy(false)
      }
    },
    [toast],
  )
  return [run, busy]
}
