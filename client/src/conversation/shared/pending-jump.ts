import { createStore } from "zustand/vanilla"

const pending = createStore<{ chatId?: number; messageId?: number }>(() => ({}))

/** The message that its chat shows when it opens, or at once if it is open. */
export const setPendingJump = (chatId: number, messageId: number): void => pending.setState({ chatId, messageId })

/** Each is told once; a jump into another chat stays. */
export function takePendingJump(chatId: number): number | null {
  const { chatId: target, messageId = null } = pending.getState()
  if (target !== chatId) return null
  pending.setState({}, true)
  return messageId
}

export const onPendingJump = (listener: () => void): (() => void) => pending.subscribe(listener)
