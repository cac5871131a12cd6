/*
 * Lets the staff view and decide identity checks, starting with one request that is put in when
 * the table is empty. Shortly after a staff member connects, their session is told to open the
 * first undecided request. The three routes share `open`, which checks for staff and finds the
 * request; a decision closes it for good.
 */
import type { KycReply, KycRequest } from "../../contract/moderation.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { pictureReply } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"

/** So long after the connection, a client of the staff has its screens. */
const OPENS_MS = 3000

interface KycRecord extends KycRequest {
  note?: string
}

/** Only the staff sees these; a drawing stands for each photo. */
const frame = (text: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 400">
<rect width="300" height="400" fill="#26352c"/><circle cx="150" cy="160" r="62" fill="#d9b38c"/>
<rect x="60" y="240" width="180" height="120" rx="60" fill="#4a7a5e"/>
<text x="150" y="388" fill="#fff" font-size="20" text-anchor="middle">${text}</text></svg>`

/** Papers and faces that the staff compares: one check waits from the beginning. */
export function identityChecks(app: Service) {
  const { http, sockets, clock, state } = app
  const requests = state.table<KycRecord>("kyc_requests")
  // A table that already holds a request is left alone, so a decision isn't overwritten by the
  // initial one.
  if (requests.size === 0) {
    requests.put({
      id: 1,
      open: true,
      status: "ждёт решения",
      kind: "model",
      birth_date: "1999-04-12",
      username: "marina_k",
      display_name: "Марина К.",
      reasons: ["Блик закрывает дату на документе"],
      frames: {
        doc: [{ file: "doc-1" }, { file: "doc-2" }],
        selfie: [{ file: "selfie-1" }, { file: "selfie-2" }],
        doc_face: { file: "doc-face" },
      },
    })
  }
  const open = (user: UserRecord, id: unknown) => {
    // Asked before the lookup, so others get the same refusal whether the request exists or not.
    if (!user.staff) throw forbidden()
    const request = requests.get(Number(id))
    if (!request) throw notFound("Такой заявки нет")
    return request
  }
  // Sessions already prompted, kept in memory: a session that connects again isn't interrupted a
  // second time.
  const shown = new Set<string>()
  sockets.onConnect(({ user, session }) => {
    const next = requests.find((request) => request.open)
    if (!user.staff || !next || shown.has(session.id)) return
    shown.add(session.id)
    const opened = { kind: "kyc", id: next.id }
    // Sent to the connecting session alone, not to the person's other ones.
    clock.after(OPENS_MS, () => sockets.sendTo(user.id, "staff:open", () => opened, { onlySession: session.id }))
  })
  http.get("/api/cam/admin/kyc/:id{[0-9]+}", ({ user, params }): KycReply => ({ kyc: open(user, params.id) }))
  http.post("/api/cam/admin/kyc/:id{[0-9]+}/decide", ({ user, params, body }) => {
    const request = open(user, params.id)
    const note = String(body.note ?? "").trim()
    if (!request.open) throw new Failure(409, "Заявка уже решена")
    // A rejection needs a reason, and since the note is trimmed, one of spaces doesn't count.
    // Approval may come without.
    if (body.action !== "approve" && !(body.action === "reject" && note)) throw badInput("Нужно решение с причиной")
    const status = body.action === "approve" ? "одобрена" : "отклонена"
    // With `open` false the request is passed over by the prompt on connecting, and a second
    // decision gets the 409 above.
    requests.put({ ...request, open: false, status, decided_by: user.username, note })
  })
  http.get("/api/cam/kyc/:id{[0-9]+}/frame/:file{[a-z0-9-]+}", async ({ user, params }) => {
    open(user, params.id)
    // frame() puts the name into the markup unescaped. The route's pattern admits only lowercase
    // letters, digits and hyphens, which can't break it; a wider pattern would need escaping.
    const picture = await pictureReply(frame(params.file!))
    // Tells browsers and proxies not to keep a copy of the picture.
    picture.headers.set("Cache-Control", "no-store")
    return picture
  })
}
