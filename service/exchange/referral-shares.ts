import type { ServerTime } from "../../contract/common.ts"
import type { TraderReferral } from "../../contract/p2p.ts"
import { inviterOf } from "../account/invitations.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY, serverTime, timeMs } from "../base/clock.ts"
import { RULES } from "../base/rules.ts"
import { type Service, shared } from "../base/service.ts"
import { give, MILLION } from "../people/balances.ts"
import { listingsTable } from "./listing-records.ts"
import type { OrderRecord } from "./order-records.ts"

interface ShareRecord {
  /** The order's. */
  id: number
  /** Who has invited the seller. */
  user_id: number
  sum: number
  at: ServerTime
  /** Between accounts of one person: nothing is paid for it. */
  skipped?: boolean
  paid?: boolean
}

/** 12:00 in Moscow. */
const PAYOUT_UTC = "09:00:00"

const shares = ({ state }: Pick<Service, "state">) => state.table<ShareRecord>("p2p_shares")
const sharesOf = shared((app) => shares(app).index((share) => share.user_id))

const installsOf = (app: Service, userId: number) =>
  app.accounts.sessionsOf(userId).flatMap(({ install }) => install ?? [])

/** Whoever has invited the seller gets a share of the sale. */
export function shareSale(app: Service, { id, seller_id, buyer_id, sum }: OrderRecord) {
  const seller = app.accounts.users.get(seller_id)
  const { inviter } = inviterOf(app, seller_id)
  if (!seller || !inviter) return
  const months = RULES.p2p.ref_months
  if (timeMs(seller.created_at) + months * 30 * DAY < app.clock.now()) return
  const devices = new Set(installsOf(app, seller_id))
  const skipped =
    buyer_id !== null &&
    (buyer_id === inviter.id ||
      inviterOf(app, buyer_id).inviter?.id === inviter.id ||
      installsOf(app, buyer_id).some((install) => devices.has(install)))
  const share = Math.round((sum * RULES.p2p.ref_pct) / 100)
  shares(app).put({ id, user_id: inviter.id, sum: share, at: app.clock.stamp(), skipped })
}

/** Once a day, for sales that are older than one. */
export function payShares(app: Service) {
  const noon = `${app.clock.stamp().slice(0, 10)} ${PAYOUT_UTC}`
  const last = noon <= app.clock.stamp() ? noon : serverTime(timeMs(noon) - DAY)
  const before = serverTime(timeMs(last) - DAY)
  for (const share of [...shares(app).values()]) {
    if (share.paid || share.skipped || share.at > before) continue
    shares(app).put({ ...share, paid: true })
    give(app, share.user_id, { sum: share.sum, type: "p2p_referral" })
  }
}

export function referralOf(app: Service, user: UserRecord, origin: string): TraderReferral {
  const invited = [...app.accounts.logins.values()].filter(({ id }) => inviterOf(app, id).inviter === user)
  const own = sharesOf(app)(user.id)
  const sumOf = (rows: ShareRecord[]) => rows.reduce((sum, row) => sum + row.sum, 0) / MILLION
  const counted = own.filter(({ skipped }) => !skipped)
  return {
    pct: RULES.p2p.ref_pct,
    months: RULES.p2p.ref_months,
    link: `${origin}/@${user.username}`,
    handle: user.username,
    invited: invited.length,
    selling: invited.filter(({ id }) => listingsTable(app).get(id)?.listed).length,
    earned: sumOf(counted.filter(({ paid }) => paid)),
    pending: sumOf(counted.filter(({ paid }) => !paid)),
    skipped: own.length - counted.length,
  }
}
