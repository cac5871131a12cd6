import { useEffect } from "react"
import { listen } from "../base/window-events.ts"

/** What failed is tried again as soon as the connection is back. */
export function useRetry(error: Error | undefined, retry: () => unknown): void {
  useEffect(() => {
    if (error) return listen("vm:socket-connect", () => void retry())
  }, [error, retry])
}
