import type { PromoReply, ReferralClaimReply } from "../../contract/referral.ts"
import type { UserRecord } from "../base/accounts.ts"
import { notFound } from "../base/failure.ts"
import { nameOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"

const KEEP_MS = 48 * 3600 * 1000
const NAME = /^[a-z0-9_]{3,32}$/
/** The welcome wheel that every code opens. */
export const PROMO_WHEEL: PromoReply["wheel"] = { top: 250, spins_top: 200, days: 7 }

export interface PromoCodeRecord {
  /** The code itself. */
  id: string
  /** Whoever comes with it is their player. */
  owner_id?: number
  label?: string
  /** Nobody new can use it. */
  off?: boolean
}

/** The house's own. */
const HOUSE_CODE: PromoCodeRecord = { id: "SPRING24" }

export const promoCodes = ({ state }: Pick<Service, "state">) => state.table<PromoCodeRecord>("promo_codes")

export function findPromo(app: Pick<Service, "state">, typed: string | undefined): PromoCodeRecord | undefined {
  const code = typed?.trim().toUpperCase()
  return code === HOUSE_CODE.id ? HOUSE_CODE : promoCodes(app).get(code ?? "")
}

/** Who has invited the person, by their @name or with a promo code. */
export function inviterOf(app: Service, userId: number): { inviter?: UserRecord; promo?: string } {
  const { ref } = app.accounts.logins.get(userId) ?? {}
  if (!ref) return {}
  const promo = findPromo(app, ref)
  const inviter = promo ? app.accounts.users.get(promo.owner_id ?? 0) : app.accounts.byUsername(nameOf(ref))
  return { inviter: inviter?.id === userId ? undefined : inviter, promo: promo?.id }
}

/** A phone that opened an invitation is known again by its network and its screen when the app starts there. */
export function invitations(app: Service) {
  const { http, state, clock } = app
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

  http.open.get("/api/ref/promo/:code", ({ params }): PromoReply => {
    const promo = findPromo(app, params.code)
    if (!promo || promo.off) throw notFound("Такого промокода нет")
    return { code: promo.id, wheel: PROMO_WHEEL }
  })

  /** Nothing is stamped here: it is the package as it lies on the site. */
  http.open.get("/api/ref/apk/:name", ({ origin }) => Response.redirect(`${origin}/download/vellomirk.apk`))

  clock.everySecond(() => {
    for (const { id, at } of marks.values()) if (at + KEEP_MS <= clock.now()) marks.remove(id)
  })
}
