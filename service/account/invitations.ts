import type { PromoReply, ReferralClaimReply } from "../../contract/referral.ts"
import { notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

const KEEP_MS = 48 * 3600 * 1000
const NAME = /^[a-z0-9_]{3,32}$/
const PROMOS: PromoReply[] = [{ code: "SPRING24", wheel: { top: 250, spins_top: 200, days: 7 } }]

export const findPromo = (code: string | undefined) => PROMOS.find((promo) => promo.code === code?.trim().toUpperCase())

/** A phone that opened an invitation is known again by its network and its screen when the app starts there. */
export function invitations({ http, state, clock }: Service) {
  const marks = state.table<{ id: string; ref: string; at: number }>("invitation_marks")
  const idOf = (ip: string, screen: string | undefined) => `${ip} ${String(screen ?? "").slice(0, 80)}`

  http.open.get("/api/ref/note/:name", ({ params, query, ip }) => {
    const ref = params.name!.toLowerCase()
    if (NAME.test(ref) && query.s) marks.put({ id: idOf(ip, query.s), ref, at: clock.now() })
  })

  http.open.get("/api/ref/claim", ({ query, ip }): ReferralClaimReply => {
    const mark = marks.get(idOf(ip, query.s))
    return { ref: mark && mark.at + KEEP_MS > clock.now() ? mark.ref : null }
  })

  http.open.get("/api/ref/promo/:code", ({ params }) => {
    const promo = findPromo(params.code)
    if (!promo) throw notFound("Такого промокода нет")
    return promo
  })

  /** Nothing is stamped here: it is the package as it lies on the site. */
  http.open.get("/api/ref/apk/:name", ({ origin }) => Response.redirect(`${origin}/download/vellomirk.apk`))

  clock.everySecond(() => {
    for (const { id, at } of marks.values()) if (at + KEEP_MS <= clock.now()) marks.remove(id)
  })
}
