import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { onChatForgotten } from "../shared/forgotten-chats.ts"

interface Options<T> {
  /** Gives back what a value holds. */
  drop?: (value: T) => void
  /** Something would be lost with it: the person is asked first. */
  isUnsent?: (value: T) => boolean
}

/** For what outlives the screen of its chat, until the page goes. */
export function chatMemory<T>(
  create: (chatId: number) => T,
  { drop, isUnsent }: Options<T> = {},
): (chatId: number) => T {
  const values = new Map<number, T>()
  onAccountWipe(() => {
    if (drop) for (const value of values.values()) drop(value)
    values.clear()
  })
  onChatForgotten((chatId) => {
    const value = values.get(chatId)
    if (value !== undefined) drop?.(value)
    values.delete(chatId)
  })
  if (isUnsent) askBeforeLoss(() => [...values.values()].some(isUnsent))
  return (chatId) => {
    const value = values.get(chatId) ?? create(chatId)
    values.set(chatId, value)
    return value
  }
}
