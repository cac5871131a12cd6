import type { Service } from "../base/service.ts"

const KEEP_MS = 48 * 3600 * 1000
const NAME = /^[a-z0-9_]{3,32}$/

/** A phone that opened an invitation is known again by its network and its screen when the app starts there. */
export function invitations({ http, state, clock }: Service) {
  const marks = state.table<{ id: string; ref: string; at: number }>("invitation_marks")
  const idOf = (ip: string, screen: string | undefined) => `${ip} ${String(screen ?? "").slice(0, 80)}`

  http.open.get("/api/ref/note/:name", ({ params, query, ip }) => {
    const ref = params.name!.toLowerCase()
    if (NAME.test(ref) && query.s) marks.put({ id: idOf(ip, query.s), ref, at: clock.now() })
  })

  http.open.get("/api/ref/claim", ({ query, ip }) => {
    const mark = marks.get(idOf(ip, query.s))
    return { ref: mark && mark.at + KEEP_MS > clock.now() ? mark.ref : null }
  })

  clock.everySecond(() => {
    for (const { id, at } of marks.values()) if (at + KEEP_MS <= clock.now()) marks.remove(id)
  })
}
