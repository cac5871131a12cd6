import { onAccountWipe } from "@/core/base/wipe.ts"

/** For what outlives the screen of its chat, until the page goes. `drop` gives back what a value holds. */
export function chatMemory<T>(create: () => T, drop?: (value: T) => void): (chatId: number) => T {
  const values = new Map<number, T>()
  onAccountWipe(() => {
    if (drop) for (const value of values.values()) drop(value)
    values.clear()
  })
  return (chatId) => {
    const value = values.get(chatId) ?? create()
    values.set(chatId, value)
    return value
  }
}
