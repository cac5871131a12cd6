import type { AppContextValue } from "@/core/chats/app-store.ts"

/** Who else is writing into the chat, "" for nobody. */
export function typingNames({ typingMap, user }: AppContextValue, chatId: number): string {
  const names = Object.entries(typingMap[chatId] ?? {}).filter(([id]) => Number(id) !== user.id)
  return names.map(([, name]) => name).join(", ")
}
