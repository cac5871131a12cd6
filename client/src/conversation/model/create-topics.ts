import type { Message } from "@contract/message.ts"
import type { GroupTopic, TopicsReply } from "@contract/topics.ts"
import { createStore } from "zustand/vanilla"
import { latest } from "@/core/base/async.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { api } from "@/core/net/api.ts"
import type { Conversation } from "../engine/conversation.ts"

const RELOAD_MS = 1200

/** 0: the general part. */
export type TopicChoice = "all" | number

interface TopicsState {
  topics: GroupTopic[]
  /** Unread messages of the general part. */
  general: number
  current: TopicChoice
}

interface Around {
  app: AppStore
  conversation: Conversation
  followBottom: () => void
}

export const isInTopic = ({ topic_id }: Pick<Message, "topic_id">, topic: TopicChoice): boolean =>
  topic === "all" || (topic_id ?? 0) === topic

/** The chosen topic, when only administrators write in it. */
export const closedTopic = ({ topics, current }: TopicsState): GroupTopic | undefined =>
  topics.find(({ id, closed }) => id === current && closed)

/** The topics of the open group, and which of them is looked at. */
export function createTopics({ app, conversation, followBottom }: Around) {
  const store = createStore<TopicsState>(() => ({ topics: [], general: 0, current: "all" }))
  const begin = latest()
  const path = `/api/groups/${conversation.chatId}/topics`

  const show = (current: TopicChoice) => {
    store.setState({ current })
    conversation.setTopic(current === "all" ? null : current)
  }
  const pick = (current: TopicChoice) => {
    show(current)
    // The reader's place was one among other messages.
    followBottom()
    conversation.markSeen()
  }

  const reload = async () => {
    const isWanted = begin()
    const reply = await api<Partial<TopicsReply>>(path).catch(() => null)
    if (!reply || !isWanted()) return
    const { topics = [], general_unread: general = 0 } = reply
    store.setState({ topics, general })
    const { current } = store.getState()
    // Deleted by somebody else: what is written now would go nowhere.
    if (current !== "all" && current !== 0 && !topics.some(({ id }) => id === current)) pick("all")
  }

  return {
    ...store,
    /** Leaves the reader's place to the caller. */
    show,
    pick,
    reload,

    /** While the group has topics. */
    start() {
      let timer: ReturnType<typeof setTimeout> | undefined
      const soon = ({ chat_id }: { chat_id: number }) => {
        if (chat_id !== conversation.chatId) return
        clearTimeout(timer)
        timer = setTimeout(reload, RELOAD_MS)
      }
      const { on } = app.getState()
      const stops = [on("topics:changed", soon), on("message:new", soon), on("message:read", soon)]
      void reload()
      return () => {
        for (const stop of stops) stop()
        clearTimeout(timer)
        begin.stop()
        // Whoever leaves a topic hasn't read the others.
        store.setState({ topics: [], general: 0, current: "all" })
        conversation.setTopic(null)
      }
    },
  }
}

export type Topics = ReturnType<typeof createTopics>
