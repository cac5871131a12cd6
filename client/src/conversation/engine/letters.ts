import { onAccountWipe } from "@/core/base/wipe.ts"
import { getAccountId, getCachedUser } from "@/core/net/session.ts"
import type { ChatMessage, MessagePayload } from "../shared/message.ts"
import { isSticker } from "../shared/preview-text.ts"
import { getUnsent, setUnsent } from "./unsent.ts"

/** What a message is sealed from. */
export interface Letter {
  payload: MessagePayload
  /** As JSON has them. */
  fields: Record<string, unknown>
  /** The plain file. */
  blob?: Blob
}

export interface WrittenLetter extends Letter {
  /** Milliseconds since 1970; the outbox sends in this order. */
  at: number
  /** What the list shows of it. */
  copy: ChatMessage
}

/**
 * What the outbox doesn't have yet, by send id: it is being sealed, or there is no key for it. It outlives the screen of
 * its chat, which may be closed and opened again meanwhile.
 */
export const letters = new Map<string, WrittenLetter>()
onAccountWipe(() => letters.clear())

// Unsealed, words may be stored only as what they were before: in the message field.
globalThis.addEventListener?.("pagehide", ({ persisted }: PageTransitionEvent) => {
  const me = getAccountId()
  // Another account may have signed in in another tab.
  if (persisted || me === null || getCachedUser()?.id !== me) return
  for (const [key, { copy, payload }] of letters) {
    if (payload.t !== "text" || isSticker(payload.text)) continue
    setUnsent(copy.chat_id, [...getUnsent(copy.chat_id), { key, text: payload.text, reply: copy.replyTo?.id }])
  }
})
