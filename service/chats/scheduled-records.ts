import { dropFile } from "../base/files.ts"
import { type Service, shared } from "../base/service.ts"
import type { Draft, MemberRecord } from "./chat-records.ts"

export interface ScheduledRecord {
  id: number
  chat_id: number
  sender_id: number
  client_id: string
  /** Milliseconds. */
  at: number
  draft: Draft
  /** Why it was refused at its time. It waits for the person. */
  failed?: string
  /** What became of it. The row stays for late repeats of its requests. */
  message_id?: number
}

export const scheduledStore = shared(({ state }) => {
  const rows = state.table<ScheduledRecord>("scheduled")
  return { rows, rowsIn: rows.index(({ chat_id }) => chat_id) }
})

export function dropScheduled(app: Service, row: ScheduledRecord) {
  dropFile(app.state, row.draft.file)
  scheduledStore(app).rows.remove(row.id)
}

/** For a member who has left: nothing that they have planned goes out any more. */
export function dropScheduledOf(app: Service, { chat_id, user_id }: MemberRecord) {
  for (const row of scheduledStore(app).rowsIn(chat_id)) if (row.sender_id === user_id) dropScheduled(app, row)
}
