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
  /** The order's id, followed by the person's when they didn't invite the seller themself. */
  id: number | string
  order_id: number
  user_id: number
  /** Who has invited the seller, when that was a partner of theirs. */
  partner_id?: number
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

/** Who gets how much of the sales of those whom somebody has invited. The casino's agents have terms of their own. */
export const traderTerms = shared(() => ({
  sharesOf: (inviterId: number) => [{ user_id: inviterId, pct: RULES.p2p.ref_pct }],
}))

/** Whoever has invited the seller gets a share of the sale. */
export function shareSale(app: Service, { id: order_id, seller_id, buyer_id, paid_out = 0 }: OrderRecord) {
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
  for (const { user_id, pct } of traderTerms(app).sharesOf(inviter.id)) {
    const isOwn = user_id === inviter.id
    const id = isOwn ? order_id : `${order_id} ${user_id}`
    // Taken back and decided anew, a sale isn't paid for again.
    if (shares(app).get(id)?.paid) continue
    shares(app).put({
      id,
      order_id,
      user_id,
      partner_id: isOwn ? undefined : inviter.id,
      sum: Math.round((paid_out * pct) / 100),
      at: app.clock.stamp(),
      skipped,
    })
  }
}

/** The sale was taken back: what has not been paid for it never will be. */
export function dropShares(app: Service, order: OrderRecord) {
  for (const { id } of shares(app).filter(({ order_id, paid }) => order_id === order.id && !paid))
    shares(app).remove(id)
}

/** Millionths, from the sales of those whom the person's partners have invited. */
export const earnedThroughPartners = (app: Service, userId: number): number =>
  sharesOf(app)(userId).reduce((sum, row) => (row.partner_id && !row.skipped ? sum + row.sum : sum), 0)

/** Once a day, for sales that are older than one. */
export function payShares(app: Service) {
  const noon = `${app.clock.stamp().slice(0, 10)} ${PAYOUT_UTC}`
  const last = noon <= app.clock.stamp() ? noon : serverTime(timeMs(noon) - DAY)
  const before = serverTime(timeMs(last) - DAY)
  for (const share of [...shares(app).values()]) {
    if (share.paid || share.skipped || share.at > before) continue
    shares(app).put({ ...share, paid: true })
    if (share.sum === 0) continue
    give(app, share.user_id, { sum: share.sum, type: "p2p_referral" })
  }
}

export function referralOf(app: Service, user: UserRecord, origin: string): TraderReferral {
  const invited = [...app.accounts.logins.values()].filter(({ id }) => inviterOf(app, id).inviter === user)
  const own = sharesOf(app)(user.id).filter(({ partner_id }) => !partner_id)
  const sumOf = (rows: ShareRecord[]) => rows.reduce((sum, row) => sum + row.sum, 0) / MILLION
  const counted = own.filter(({ skipped }) => !skipped)
  return {
    pct: traderTerms(app).sharesOf(user.id)[0]!.pct,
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
