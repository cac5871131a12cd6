import type { QuotedMessage } from "@contract/message.ts"
import { mapChanged } from "./chat-list.ts"

export interface Quoting {
  id: number | string
  reply_to?: QuotedMessage | null
  /** The quoted message once it is decoded. */
  replyTo?: { id: number }
}

/** The same list when it holds nothing of them. Their words go from the answers that quote them too. */
export function removeMessages<T extends Quoting>(list: T[], isGone: (id: number | string) => boolean): T[] {
  const rest = list.some(({ id }) => isGone(id)) ? list.filter(({ id }) => !isGone(id)) : list
  return mapChanged(rest, (message) => {
    const quoted = message.replyTo ?? message.reply_to
    return quoted && isGone(quoted.id) ? { ...message, reply_to: null, replyTo: undefined } : message
  })
}
