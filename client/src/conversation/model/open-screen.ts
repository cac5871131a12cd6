import type { Chat } from "@contract/chat.ts"
import { createContext, useContext } from "react"
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import type { StoreApi } from "zustand/vanilla"
import type { AppContextValue, AppStore } from "@/core/chats/app-store.ts"
import { useApp } from "@/core/session/use-app.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Conversation, ConversationState } from "../engine/conversation.ts"
import { useConversationState } from "../engine/use-conversation.ts"
import type { ChatMessage } from "../shared/message.ts"
import { type ChatFlags, chatFlags } from "./chat-flags.ts"
import type { Attachments } from "./create-attachments.ts"
import type { Composer } from "./create-composer.ts"
import type { Recorder } from "./create-recorder.ts"
import { closedTopic, type Topics } from "./create-topics.ts"
import type { ListScroll } from "./list-scroll.ts"
import type { MessageTools } from "./message-tools.ts"
import type { Translation } from "./translations.ts"

export type MessageId = number | string

/** What single rows show beside their messages: a change redraws only the rows concerned. */
export interface RowMarks {
  /** A jump has led here; the row flashes. */
  highlighted: MessageId | null
  /** The message menu is open for it. */
  picked: MessageId | null
  /** The system's own text selection works in it. */
  textPick: MessageId | null
  translations: Readonly<Record<MessageId, "busy" | Translation>>
}

/** Where the reader is in the list. */
export interface ListPlace {
  /** To be called before anything is sent: the list then follows the own message. */
  followBottom(): void
  /** Shows a message that is drawn; false, without a word, when it is not. */
  showMessage(id: MessageId): boolean
  /** The same; tells the person when the message is not loaded. */
  jumpTo(id: MessageId): void
}

/** What the parts of an open chat's screen share. One object for as long as the screen stays: it redraws nobody. */
export interface OpenScreen {
  readonly chatId: number
  app: AppStore
  toast: ShowToast
  conversation: Conversation
  composer: Composer
  attachments: Attachments
  recorder: Recorder
  list: ListScroll
  topics: Topics
  rows: StoreApi<RowMarks>
  /** `createMessageTools` makes them of all the rest. */
  tools: MessageTools
  /** The newest record of the chat. */
  chat(): Chat
  flags(): ChatFlags
}

export const OpenScreenContext = createContext<OpenScreen | null>(null)

export function useOpenScreen(): OpenScreen {
  const screen = useContext(OpenScreenContext)
  if (!screen) throw new Error("useOpenScreen outside an open chat")
  return screen
}

/** Redraws only when what `select` returns changes, compared shallowly. */
export function useChat<T>(select: (chat: Chat, app: AppContextValue) => T): T {
  const screen = useOpenScreen()
  return useApp((app) => select(screen.chat(), app))
}

export function useChatFlags(): ChatFlags {
  const { conversation, topics } = useOpenScreen()
  const topicClosed = useStore(topics, (state) => closedTopic(state) !== undefined)
  const gate = useConversationState(conversation, (state) => state.gate)
  return useChat((chat, { user }) => chatFlags(chat, { myId: user.id, gate, topicClosed }))
}

/** Unlike `useMessages` it doesn't compare thousands of messages one by one. */
export const useMessageList = (): ChatMessage[] => useStore(useOpenScreen().conversation, (state) => state.messages)

/** Of the open chat's engine. */
export function useMessages<T>(select: (state: ConversationState) => T): T {
  return useConversationState(useOpenScreen().conversation, select)
}

export function useRowMarks<T>(select: (marks: RowMarks) => T): T {
  return useStore(useOpenScreen().rows, useShallow(select))
}
