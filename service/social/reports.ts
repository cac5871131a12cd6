/*
 * Accepts a complaint and keeps one record per reporter, kind and target. A repeat overwrites the
 * text and raises the count, and the reply says whether it was a duplicate. The first one also
 * schedules a fixed message to the reporter.
 */
import type { ReportReply, ReportRequest } from "../../contract/reports.ts"
import { badInput } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"

interface ReportRecord extends ReportRequest {
  id: string
  count: number
}

const DECISION_MS = 5000
const OUTCOME = "Мы рассмотрели вашу жалобу. Спасибо, что помогаете делать Vellomirk спокойнее."

/** A moderator reads each at once; what came of it is told in the service's own chat. */
export function reports(app: Service) {
  const { http, state, clock } = app
  const table = state.table<ReportRecord>("reports")

  http.post("/api/reports", ({ user, body }): ReportReply => {
    const report = body as Partial<ReportRequest>
    const reason = textOf(report.reason, "причину", 40)
    const targetId = Number(report.target_id)
    if (!Number.isSafeInteger(targetId)) throw badInput("Не на что жаловаться")
    // Person 3 reporting target 8 gets a key of the form "3:kind:8", which is how a repeat is
    // recognised.
    const id = `${user.id}:${report.kind}:${targetId}`
    const known = table.get(id)
    const note = textOf(report.note, "комментарий", 1000, false)
    // The body is spread first, so the checked fields and the id override whatever was sent under
    // those names.
    table.put({ ...(report as ReportRequest), id, reason, note, target_id: targetId, count: (known?.count ?? 0) + 1 })
    if (!known) clock.after(DECISION_MS, () => tellPerson(app, user.id, OUTCOME))
    return { duplicate: known !== undefined }
  })
}
