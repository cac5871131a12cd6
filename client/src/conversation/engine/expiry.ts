import { expiryOf, isExpired, LONGEST_WAIT_MS } from "@/core/chats/expiry.ts"
import { certainNow } from "@/core/net/session.ts"
import { refreshSession } from "@/core/net/transport.ts"
import type { ChatMessage } from "../shared/message.ts"
import type { OpenChat } from "./open-chat.ts"

const GRACE_MS = 250

/** Takes messages away when their time has come. Returns the function that ends it. */
export function removeExpired(chat: OpenChat): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined

  const sweep = async () => {
    const expired = chat.store.getState().messages.filter((message) => isExpired(message))
    if (expired.length === 0) return plan()
    chat.hide(expired.map(({ id }) => id))
    // When a clock that ran ahead is right again, the messages are back: their files may be nowhere else.
    const isCertain = (message: ChatMessage) => isExpired(message, certainNow())
    if (!expired.every(isCertain)) await refreshSession().catch(() => {})
    chat.remove(expired.filter(isCertain).map(({ id }) => id))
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
