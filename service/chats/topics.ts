import type { TopicsReply } from "../../contract/topics.ts"
import { badInput, forbidden, notFound } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import { type Service, shared } from "../base/service.ts"
import { announce, announceChat, type Entry, openChat, removeMessages } from "./chat-ops.ts"
import { hasRight, isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"

interface TopicRecord {
  id: number
  chat_id: number
  title: string
  color: number
  closed: boolean
}

const topicStore = shared((app) => {
  const topics = app.state.table<TopicRecord>("topics")
  return { topics, ofChat: topics.index((topic) => topic.chat_id) }
})

/** Where a message for this topic belongs: one that is gone meanwhile leaves it in the general part. */
export function topicFor(app: Service, { chat, me }: Entry, id: number | undefined): number | undefined {
  const topic = topicStore(app).topics.get(id ?? 0)
  if (!chat.topics || topic?.chat_id !== chat.id) return undefined
  if (topic.closed && !isAdmin(me)) throw forbidden(`Тема «${topic.title}» закрыта — писать в неё могут администраторы`)
  return topic.id
}

export function topics(app: Service) {
  const { http } = app
  const { topics, ofChat } = topicStore(app)
  const store = chatStore(app)

  const enter = ({ user, params }: Call) => {
    const entry = openChat(app, user.id, params.id)
    if (entry.chat.type !== "group") throw badInput("Темы бывают только в группах")
    return entry
  }
  const lead = (call: Call) => {
    const entry = enter(call)
    if (!hasRight(entry.chat, entry.me, "info")) throw forbidden()
    const topic = topics.get(Number(call.params.topic))
    if (call.params.topic && topic?.chat_id !== entry.chat.id) throw notFound("Такой темы нет")
    return { ...entry, topic: topic! }
  }
  const titleOf = (value: unknown) => textOf(value, "название", 64)
  const colorOf = (value: unknown) => Math.min(7, Math.max(0, Math.trunc(Number(value)) || 0))
  const tell = ({ chat }: Pick<Entry, "chat">) => announce(app, chat, "topics:changed", () => ({ chat_id: chat.id }))

  http.get("/api/groups/:id{[0-9]+}/topics", (call): TopicsReply => {
    const { chat, me } = enter(call)
    const known = ofChat(chat.id)
    const counts = new Map<number, number>()
    for (const { topic_id = 0 } of store.unreadOf(me, Number.MAX_SAFE_INTEGER)) {
      counts.set(topic_id, (counts.get(topic_id) ?? 0) + 1)
    }
    const list = known.map(({ chat_id, ...topic }) => ({ ...topic, unread: counts.get(topic.id) ?? 0 }))
    return { topics: list, general_unread: counts.get(0) ?? 0 }
  })

  http.post("/api/groups/:id{[0-9]+}/topics", (call) => {
    const entry = lead(call)
    const { title, color } = call.body
    const id = app.state.nextId("topics")
    topics.put({ id, chat_id: entry.chat.id, title: titleOf(title), color: colorOf(color), closed: false })
    tell(entry)
  })
  http.patch("/api/groups/:id{[0-9]+}/topics/:topic{[0-9]+}", (call) => {
    const { topic, ...entry } = lead(call)
    const { title, color, closed } = call.body
    if (title !== undefined) topic.title = titleOf(title)
    if (color !== undefined) topic.color = colorOf(color)
    if (closed !== undefined) topic.closed = closed === true
    topics.put(topic)
    tell(entry)
  })
  http.delete("/api/groups/:id{[0-9]+}/topics/:topic{[0-9]+}", (call) => {
    const { topic, ...entry } = lead(call)
    const { chat } = entry
    const messages = store.lineOf(chat.id).filter((message) => message.topic_id === topic.id)
    removeMessages(app, chat, messages)
    for (const { id } of messages) announce(app, chat, "message:deleted", () => ({ chat_id: chat.id, message_id: id }))
    topics.remove(topic.id)
    announceChat(app, chat)
    tell(entry)
  })
}
