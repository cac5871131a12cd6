import { useEffect } from "react"
import { listen } from "../base/window-events.ts"

/** What failed is tried again as soon as the connection is back. */
export function useRetry(error: unknown, retry: () => unknown): void {
  useEffect(() => {
    if (!error) return
    const again = () => void retry()
    // Over a short interruption the socket may live on, and tells nothing.
    window.addEventListener("online", again)
    const off = listen("vm:socket-connect", again)
    return () => {
      window.removeEventListener("online", again)
      off()
    }
  }, [error, retry])
}
