import { changeChat, mapChanged } from "@/core/chats/chat-list.ts"
import { isLookingAt } from "@/core/chats/looking.ts"
import { clearChatNotifications } from "@/core/native/native.ts"
import { api } from "@/core/net/api.ts"
import { lastServerId } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"
import { rerun } from "./rerun.ts"

const VIEWS_BATCH = 100

/** `getTopic`: the part of the group that is shown; null: all of it. */
export function createReadMarks(chat: OpenChat, getTopic: () => number | null) {
  let marked = 0
  let told = 0
  const viewed = new Set<number>()

  /** One request at a time: of a burst of messages only the last is told. */
  const tell = rerun(async () => {
    const upTo = marked
    if (upTo <= told) return
    try {
      await api(`/api/chats/${chat.id}/read`, { method: "POST", body: { up_to_message_id: upTo } })
      told = upTo
    } catch {
      // Taken back, so that the next look at the chat tells it again.
      if (marked === upTo) marked = told
      chat
        .app()
        .setChats((chats) =>
          changeChat(chats, chat.id, (entry) => (entry._readUpTo === upTo ? { ...entry, _readUpTo: 0 } : entry)),
        )
    }
  })

  const topicMarks = new Map<number, number>()
  const markTopic = (topic: number) => {
    const rows = chat.store.getState().messages.filter(({ topic_id }) => (topic_id ?? 0) === topic)
    const id = lastServerId(rows) ?? 0
    const before = topicMarks.get(topic) ?? marked
    if (id <= before || !isLookingAt(chat.id) || !chat.isAtBottom()) return
    topicMarks.set(topic, id)
    const body = { up_to_message_id: id, topic_id: topic }
    api(`/api/chats/${chat.id}/read`, { method: "POST", body }).catch(() => topicMarks.set(topic, before))
  }

  return {
    /** Marks as read what is loaded, if the person sees it. */
    markSeen() {
      const topic = getTopic()
      if (topic !== null) return markTopic(topic)
      const id = lastServerId(chat.store.getState().messages)
      if (id === undefined || id <= marked || !isLookingAt(chat.id) || !chat.isAtBottom()) return
      marked = id
      chat.app().setChats((chats) =>
        changeChat(chats, chat.id, (entry) => ({
          ...entry,
          unread: 0,
          _readUpTo: Math.max(entry._readUpTo ?? 0, id),
        })),
      )
      void clearChatNotifications(chat.id)
      void tell()
    },

    reportViews(ids: (number | string)[]) {
      if (chat.record().type !== "channel") return
      const fresh = ids.filter((id): id is number => typeof id === "number" && !viewed.has(id))
      for (const id of fresh) viewed.add(id)
      for (let i = 0; i < fresh.length; i += VIEWS_BATCH) {
        const body = { message_ids: fresh.slice(i, i + VIEWS_BATCH) }
        api<{ views?: Record<string, number> }>(`/api/chats/${chat.id}/views`, { method: "POST", body })
          .then(({ views }) => showViews(chat, views))
          .catch(() => {})
      }
    },
  }
}

/** A late answer may be older than what is shown. */
export function showViews(chat: OpenChat, views: Record<string, number> = {}): void {
  chat.change((list) =>
    mapChanged(list, (message) => {
      const count = views[message.id] ?? 0
      return count > (message.views ?? 0) ? { ...message, views: count } : message
    }),
  )
}
