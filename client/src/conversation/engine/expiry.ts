import { expiryOf, isExpired, LONGEST_WAIT_MS } from "@/core/chats/expiry.ts"
import { certainNow } from "@/core/net/session.ts"
import type { OpenChat } from "./open-chat.ts"

const GRACE_MS = 250

/** Takes messages away when their time has come. Returns the function that ends it. */
export function removeExpired(chat: OpenChat): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined

  const sweep = () => {
    const { messages } = chat.store.getState()
    const expiredBy = (time: number) => messages.filter((one) => isExpired(one, time)).map(({ id }) => id)
    const expired = expiredBy(Date.now())
    if (expired.length === 0) return plan()
    // When a clock that ran ahead is right again, the messages are back: their files may be nowhere else.
    chat.remove(expiredBy(certainNow()))
    chat.hide(expired)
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
