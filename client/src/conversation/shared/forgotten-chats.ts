const listeners = new Set<(chatId: number) => void>()

/** For what a chat was about to get, and what goes with it when it is gone. */
export const onChatForgotten = (listener: (chatId: number) => void) => void listeners.add(listener)

export function tellForgotten(chatId: number): void {
  for (const listener of listeners) listener(chatId)
}
