import { type ReactNode, useEffect, useState } from "react"
import { listen, type WindowEvents } from "@/core/base/window-events.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useToast } from "@/core/ui/kit.ts"
import { Unasked } from "@/core/ui/unasked.tsx"

interface Props<K extends keyof WindowEvents> {
  /** What the child waits for. */
  event: K
  /** Loads the child's code. */
  preload: () => Promise<void>
  /** The chats are there: it may load. */
  started: boolean
  children: ReactNode
}

/** Around a host that an event calls: it comes once the start is over, or at once when it is called earlier. */
export function OnCall<K extends keyof WindowEvents>({ event, preload, started, children }: Props<K>) {
  const [isThere, setThere] = useState(false)
  const [call, setCall] = useState<{ detail: WindowEvents[K] }>()
  const toast = useToast()

  useEffect(() => {
    if (isThere) return
    const come = () => preload().then(() => setThere(true))
    if (started) come().catch(() => {})
    return listen(event, (detail) => {
      setCall({ detail })
      come().catch((error) => tellFailure(toast, error))
    })
  }, [event, preload, started, isThere, toast])

  // The child's own effects have run: it hears now.
  useEffect(() => {
    if (isThere && call) window.dispatchEvent(new CustomEvent(event, call))
  }, [event, isThere, call])

  return isThere && <Unasked>{children}</Unasked>
}
