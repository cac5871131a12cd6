import { useEffect, useState } from "react"

/** Returns the signal of what is on the screen now: it ends when the component leaves it. For questions (`until`). */
export function useGone(): () => AbortSignal {
  const [shown] = useState(() => ({ run: new AbortController() }))
  useEffect(() => {
    // What was hidden comes back as the same component.
    if (shown.run.signal.aborted) shown.run = new AbortController()
    return () => shown.run.abort()
  }, [shown])
  return () => shown.run.signal
}
