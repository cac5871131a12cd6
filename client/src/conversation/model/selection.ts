import type { Chat } from "@contract/chat.ts"
import { pluralRu } from "@/core/base/format.ts"
import { isChatAdmin } from "../shared/chat-rights.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import { type MessageTools, partsOf, type Selected } from "./message-tools.ts"

// Several messages chosen for one action. An album is chosen as a whole.

/** The first one begins the choice, the last one ends it. */
export function toggleSelected(tools: MessageTools, message: ChatMessage): void {
  const selected = new Map(tools.getState().selected)
  if (!selected.delete(message.id)) selected.set(message.id, message)
  tools.setState({ selected: selected.size ? selected : null })
}

/** False when there was nothing to end. */
export function endSelection(tools: MessageTools): boolean {
  const { selected } = tools.getState()
  tools.setState({ selected: null })
  return selected !== null
}

/** Others may delete what is chosen here. */
export function dropGone(tools: MessageTools, messages: readonly ChatMessage[]): void {
  const { selected } = tools.getState()
  if (!selected) return
  const ids = new Set(messages.map(({ id }) => id))
  const rest: Selected = new Map([...selected].filter(([, message]) => partsOf(message).some(({ id }) => ids.has(id))))
  if (rest.size < selected.size) tools.setState({ selected: rest.size ? rest : null })
}

export const countMessages = (count: number): string => pluralRu(count, "сообщение", "сообщения", "сообщений")

/** In the order of the chat. */
export const selectedMessages = (selected: Selected): ChatMessage[] =>
  [...selected.values()].sort((a, b) => Number(a.id) - Number(b.id))

/** `chat`: what a channel sells, its readers can't hand on. */
export const canForward = (message: ChatMessage, chat: Chat): boolean =>
  !(chat.type === "channel" && !isChatAdmin(chat) && (chat.closed || message.meta.access)) &&
  hasServerId(message) &&
  message.payload.t !== "error" &&
  message.payload.t !== "locked" &&
  !isViewOnce(message)
