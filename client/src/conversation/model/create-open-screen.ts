import type { Chat } from "@contract/chat.ts"
import { createStore } from "zustand/vanilla"
import type { AppStore } from "@/core/chats/app-store.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Conversation } from "../engine/conversation.ts"
import type { ChatMessage } from "../shared/message.ts"
import { chatFlags } from "./chat-flags.ts"
import { createAttachments, hasAttachments } from "./create-attachments.ts"
import { createComposer } from "./create-composer.ts"
import { createRecorder } from "./create-recorder.ts"
import { closedTopic, createTopics, isInTopic } from "./create-topics.ts"
import { createListScroll, type ListScroll } from "./list-scroll.ts"
import { createMessageTools } from "./message-tools.ts"
import type { OpenScreen, RowMarks } from "./open-screen.ts"

/** Time for the rows of all topics to be drawn. */
const JUMP_PAUSE_MS = 30

interface Parts {
  app: AppStore
  chat: Chat
  conversation: Conversation
  toast: ShowToast
  atBottom: { current: boolean }
}

export function createOpenScreen({ app, chat: first, conversation, toast, atBottom }: Parts): OpenScreen {
  const chat = () => app.getState().chats.find(({ id }) => id === first.id) ?? first
  const myId = () => app.getState().user.id
  const rows = createStore<RowMarks>(() => ({ highlighted: null, picked: null, textPick: null, translations: {} }))
  const isShown = (message: ChatMessage) => isInTopic(message, topics.getState().current)
  const scroll = createListScroll({ atBottom, conversation, rows, isShown, myId, toast })
  const topics = createTopics({ app, conversation, followBottom: scroll.followBottom })
  const list: ListScroll = {
    ...scroll,
    jumpTo(id) {
      if (scroll.showMessage(id)) return
      if (topics.getState().current === "all") return scroll.jumpTo(id)
      // The message may lie in another topic: it is looked for in all of them.
      atBottom.current = false
      topics.show("all")
      setTimeout(scroll.jumpTo, JUMP_PAUSE_MS, id)
    },
  }
  const { followBottom } = list
  const topic = () => topics.getState().current
  const composer = createComposer({
    app,
    chat,
    conversation,
    toast,
    followBottom,
    topic,
    hasFiles: () => hasAttachments(conversation.chatId),
  })
  const flags = () => {
    const topicClosed = closedTopic(topics.getState()) !== undefined
    return chatFlags(chat(), { myId: myId(), gate: conversation.getState().gate, topicClosed })
  }
  const around = { chat, flags, conversation, composer, toast, followBottom }
  const attachments = createAttachments(around)
  const screen = {
    chatId: first.id,
    app,
    toast,
    conversation,
    rows,
    list,
    topics,
    composer,
    attachments,
    recorder: createRecorder({ ...around, topic }),
    chat,
    flags,
  }
  return { ...screen, tools: createMessageTools(screen) }
}
