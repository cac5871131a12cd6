import { createStore } from "zustand/vanilla"

const pending = createStore<{ chatId?: number; messageId?: number }>(() => ({}))

/** The message that its chat shows when it opens, or at once if it is open. */
export const setPendingJump = (chatId: number, messageId: number): void => pending.setState({ chatId, messageId })

/** Each is told once; a jump into another chat stays, and one that can't be followed yet. */
export function takePendingJump(chatId: number, canFollow: (messageId: number) => boolean): number | null {
  const { chatId: target, messageId } = pending.getState()
  if (target !== chatId || messageId === undefined || !canFollow(messageId)) return null
  pending.setState({}, true)
  return messageId
}

export const onPendingJump = (listener: () => void): (() => void) => pending.subscribe(listener)
