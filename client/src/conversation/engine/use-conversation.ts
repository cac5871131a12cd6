import type { Chat } from "@contract/chat.ts"
import { useEffect, useState } from "react"
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import { useAppStore } from "@/core/session/use-app.ts"
import type { Conversation, ConversationState } from "./conversation.ts"
import { createConversation } from "./create-conversation.ts"

/**
 * The engine of the chat on the screen: one object for as long as the chat stays, with every action on it. It never
 * redraws by itself; what shows its state selects it with `useConversationState`.
 */
export function useConversation(chat: Chat, atBottom?: { readonly current: boolean }): Conversation {
  const app = useAppStore()
  const create = () => createConversation({ app, chat, isAtBottom: () => atBottom?.current ?? true })
  const [held, setHeld] = useState(create)
  let conversation = held
  if (held.chatId !== chat.id) {
    conversation = create()
    setHeld(conversation)
  }
  useEffect(() => {
    conversation.start()
    return conversation.stop
  }, [conversation])
  return conversation
}

/** Redraws only when what `select` returns changes, compared shallowly. */
export function useConversationState<T>(conversation: Conversation, select: (state: ConversationState) => T): T {
  return useStore(conversation, useShallow(select))
}
