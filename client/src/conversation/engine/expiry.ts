import { expiryOf, isExpired, LONGEST_WAIT_MS } from "@/core/chats/expiry.ts"
import type { OpenChat } from "./open-chat.ts"

const GRACE_MS = 250

/** Takes messages away when their time has come. Returns the function that ends it. */
export function removeExpired(chat: OpenChat): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined

  const sweep = () => {
    const now = Date.now()
    const expired = chat.store.getState().messages.filter((message) => isExpired(message, now))
    if (expired.length) chat.remove(expired.map(({ id }) => id))
    else plan()
  }
  const plan = () => {
    clearTimeout(timer)
    const next = chat.store
      .getState()
      .messages.reduce((first, message) => Math.min(first, expiryOf(message)), Number.POSITIVE_INFINITY)
    if (next === Number.POSITIVE_INFINITY) return
    timer = setTimeout(sweep, Math.min(Math.max(next + GRACE_MS - Date.now(), 0), LONGEST_WAIT_MS))
  }

  plan()
  const off = chat.store.subscribe((state, old) => {
    if (state.messages !== old.messages) plan()
  })
  return () => {
    clearTimeout(timer)
    off()
  }
}
