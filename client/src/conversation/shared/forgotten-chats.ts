const listeners = new Set<(chatId: number) => void>()

/** Calls back when a chat is gone: what was about to be sent there goes too. */
export const onChatForgotten = (listener: (chatId: number) => void) => void listeners.add(listener)

export function tellForgotten(chatId: number): void {
  for (const listener of listeners) listener(chatId)
}
