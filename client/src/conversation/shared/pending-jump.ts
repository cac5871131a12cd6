let pending: { chatId: number; messageId: number } | null = null

/** The message that its chat shows when it opens. */
export function setPendingJump(chatId: number, messageId: number): void {
  pending = { chatId, messageId }
}

/** Answers once; a jump into another chat stays. */
export function takePendingJump(chatId: number): number | null {
  if (pending?.chatId !== chatId) return null
  const { messageId } = pending
  pending = null
  return messageId
}
