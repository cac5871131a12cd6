import type { CallKind, CallLinkRecord, CallLinkReply, CallLinksReply } from "../../contract/calls.ts"
import type { RoomAnswer } from "../../contract/group-calls.ts"
import { newSecret } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { Failure, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { groupCallOps } from "./group-calls.ts"
import { type GroupCallRecord, groupCalls, MOST_PEOPLE, peopleIn } from "./group-records.ts"

const LIFE_MS = 30 * DAY
const MOST_LINKS = 50

interface LinkRow {
  /** The token. */
  id: string
  owner_id: number
  call_type: CallKind
  expires_at: string
  /** The call that its visitors share; another one when that has ended. */
  chat_id?: number
}

/** Links by which anybody signed in comes into one call. */
export function callLinks(app: Service) {
  const { http, sockets, clock, state } = app
  const links = state.table<LinkRow>("call_links")
  const ops = groupCallOps(app)
  const callOf = ({ chat_id }: LinkRow): GroupCallRecord | undefined => groupCalls(app).table.get(chat_id ?? 0)
  const isLive = (link: LinkRow) => link.expires_at > clock.stamp()
  const viewOf = (link: LinkRow): CallLinkRecord => ({
    token: link.id,
    call_type: link.call_type,
    expires_at: link.expires_at,
    in_call: callOf(link)?.seats.length ?? 0,
  })

  http.get("/api/call-links", ({ user }): CallLinksReply => {
    const mine = links.filter((link) => link.owner_id === user.id && isLive(link))
    return { links: mine.reverse().map(viewOf) }
  })

  http.post("/api/call-links", ({ user, body }): CallLinkReply => {
    const mine = links.filter((link) => link.owner_id === user.id && isLive(link))
    if (mine.length >= MOST_LINKS) throw new Failure(409, "Слишком много ссылок — отзовите старые")
    const link = links.put({
      id: newSecret().slice(0, 22),
      owner_id: user.id,
      call_type: body.call_type === "video" ? "video" : "audio",
      expires_at: clock.stamp(LIFE_MS),
    })
    return { link: viewOf(link) }
  })

  http.delete("/api/call-links/:token", ({ user, params }) => {
    const link = links.get(params.token ?? "")
    // Whoever is inside stays, also when they come back after a lost connection.
    if (link?.owner_id === user.id) links.remove(link.id)
  })

  sockets.on("gcall:link", ({ user, data }): RoomAnswer => {
    const link = links.get(String(data.token))
    if (!link || !isLive(link)) throw notFound("Ссылка больше не работает")
    const title = "Звонок по ссылке"
    let call = callOf(link)
    if (!call) {
      call = ops.add({ id: ops.newId(), call_type: link.call_type, title, link: link.id })
      links.put({ ...link, chat_id: call.id })
    }
    const isInside = call.seats.some(({ user_id }) => user_id === user.id)
    if (!isInside && peopleIn(call) >= MOST_PEOPLE) throw new Failure(409, `В звонке уже ${MOST_PEOPLE} человек`)
    if (!call.admitted.includes(user.id)) call.admitted.push(user.id)
    ops.keep(call)
    return { ok: true, chat_id: call.id, title, call_type: call.call_type }
  })
}
