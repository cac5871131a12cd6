import type { Message } from "@contract/message.ts"
import { useEffect, useReducer } from "react"
import { expiryOf, LONGEST_WAIT_MS, withoutExpired } from "../chats/expiry.ts"

/** Messages of a chat's record without those that have deleted themselves: with no connection nobody takes them out. */
export function useUnexpired(messages: Message[]): Message[] {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const rest = withoutExpired(messages)
  const next = Math.min(...rest.map(expiryOf))
  useEffect(() => {
    const wait = next - Date.now()
    if (wait > LONGEST_WAIT_MS) return
    const timer = setTimeout(redraw, Math.max(wait, 0) + 1)
    return () => clearTimeout(timer)
  }, [next])
  return rest
}
