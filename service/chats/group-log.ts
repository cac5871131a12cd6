/*
 * Keeps a list of who did what in each group; old entries are removed when a new one is written,
 * and reading filters by age too, so a quiet group's outdated entries may stay stored but aren't
 * returned.
 */
import type { ServerTime } from "../../contract/common.ts"
import { DAY } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"

interface LogRecord {
  id: number
  chat_id: number
  actor_id: number
  text: string
  created_at: ServerTime
}

const KEPT_MS = 30 * DAY

const log = shared(({ state }) => {
  const table = state.table<LogRecord>("group_log")
  return { table, ofChat: table.index((entry) => entry.chat_id) }
})

/** What was done in a group within the last 30 days, oldest first. */
export function groupLog(app: Service, chatId: number): LogRecord[] {
  const start = app.clock.stamp(-KEPT_MS)
  return log(app)
    .ofChat(chatId)
    .filter((entry) => entry.created_at >= start)
}

/** `text` continues the actor's name. */
export function noteAction(app: Service, chatId: number, actorId: number, text: string) {
  const { table, ofChat } = log(app)
  // Matched by object identity: groupLog must go on returning the stored records themselves, since
  // copies would make the chat's whole log look outdated and be removed.
  const kept = new Set(groupLog(app, chatId))
  for (const entry of ofChat(chatId)) if (!kept.has(entry)) table.remove(entry.id)
  const id = app.state.nextId("group_log")
  table.put({ id, chat_id: chatId, actor_id: actorId, text, created_at: app.clock.stamp() })
}

export function dropLog(app: Service, chatId: number) {
  for (const { id } of log(app).ofChat(chatId)) log(app).table.remove(id)
}
