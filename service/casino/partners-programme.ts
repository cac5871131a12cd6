/*
 * Keeps the terms of bloggers and agencies and works out what each has earned. Earnings are not
 * stored: they are recomputed from the players who came by promo code, with `before` and `paid`
 * correcting for changed terms and past payouts. A player yields either a fixed reward, once a
 * deposit and stakes have passed a hold, or a percentage of the casino's result. An agency also
 * keeps what its rate leaves above a blogger's. partnerFor shows these sums and payPartners pays
 * them out.
 */
import type { CpaCounts, CpaStatus, Partner, PartnerBalances, PartnerFunnel } from "../../contract/partners.ts"
import { inviterOf } from "../account/invitations.ts"
import { DAY, timeMs } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { entriesOfUser, give, MILLION } from "../people/balances.ts"
import { monthName } from "./players.ts"
import { incomeOf, roundsOf } from "./rounds.ts"

// Bloggers and agencies: players who come with their promo codes count under terms of their own. Sums are millionths.

export interface ProgrammeRecord {
  /** The user's id. */
  id: number
  kind: Partner["kind"]
  /**
   * Only "cpa" is told apart here; another value means a percentage of the result.
   */
  model: string
  rate_pct: number
  /** In whole units of the currency. */
  cpa: number
  /** A blogger's, who gets a part of what the programme pays. */
  agency_id?: number
  share_pct?: number
  blogger_cpa?: number
  /** Earned under terms that have changed since. */
  before?: number
  paid?: number
  /** Openings of the invitation links that nobody here has counted. */
  clicks?: number
  statements?: Partner["statements"]
}

/**
 * The two sums are in whole units and are multiplied by MILLION where they are compared.
 */
export const PROGRAMME = { cpa_min_deposit: 20, cpa_window_days: 30, cpa_hold_days: 14, payout_min: 10 }

export const programmes = ({ state }: Service) => state.table<ProgrammeRecord>("casino_programmes")
const bloggersOf = shared((app) => programmes(app).index(({ agency_id }) => agency_id))
export const hasProgramme = (app: Service, userId: number) => programmes(app).get(userId) !== undefined

interface Player {
  id: number
  cpa: CpaStatus
  deposited: boolean
  /** Stakes minus winnings since the registration. */
  result: number
}

/** Where the player stands on the way to a fixed reward: a deposit in time, staked as well, and some days on hold. */
function playerOf(app: Service, id: number): Player {
  const { cpa_min_deposit, cpa_window_days, cpa_hold_days } = PROGRAMME
  const now = app.clock.now()
  const until = timeMs(app.accounts.users.get(id)!.created_at) + cpa_window_days * DAY
  const least = cpa_min_deposit * MILLION
  // The first of them is what everybody begins with.
  const deposits = entriesOfUser(app)(id)
    .filter(({ type }) => type === "deposit")
    .slice(1)
  // One deposit has to reach the minimum by itself: two of 10 don't make 20.
  const deposit = deposits.find(({ sum, at }) => sum >= least && timeMs(at) <= until)
  let staked = 0
  // Adds up the stakes made without a bonus and stops at the bet that reaches the minimum: with
  // bets of 8, the third one brings 24. The time of that bet is needed below.
  const bet = roundsOf(app)(id).find(({ bonus_id, sum }) => {
    staked += bonus_id === undefined ? sum : 0
    return staked >= least
  })
  // The hold runs from the later of the two events, and there is no such moment while either is
  // missing.
  const metAt = deposit && bet && Math.max(timeMs(deposit.at), bet.at)
  const stand = (): CpaStatus => {
    if (metAt !== undefined) return now >= metAt + cpa_hold_days * DAY ? "credited" : "hold"
    // Only a missing deposit runs out of time. Once it is made, a player short of stakes stays
    // pending however long that takes.
    return !deposit && now > until ? "rejected" : "pending"
  }
  return { id, cpa: stand(), deposited: deposits.length > 0, result: incomeOf(app, id) }
}

const playersOf = (app: Service, partnerId: number): Player[] =>
  [...app.accounts.logins.values()].flatMap(({ id }) => {
    const { inviter, promo } = inviterOf(app, id)
    return promo && inviter?.id === partnerId ? playerOf(app, id) : []
  })

interface Rate {
  pct: number
  cpa: number
}

/**
 * A player who has won more than they staked has a negative result and lowers the partner's
 * earnings under a percentage; a fixed reward is never below what the rate gives.
 */
const earnedWith = ({ cpa, result }: Player, isCpa: boolean, rate: Rate): number =>
  isCpa ? (cpa === "credited" ? rate.cpa * MILLION : 0) : Math.round((result * rate.pct) / 100)

const ownRate = ({ kind, rate_pct, cpa, share_pct, blogger_cpa }: ProgrammeRecord): Rate =>
  kind === "blogger" ? { pct: share_pct ?? rate_pct, cpa: blogger_cpa ?? cpa } : { pct: rate_pct, cpa }

/** All that the partner has earned so far; an agency keeps what its bloggers don't get. */
function earnedBy(app: Service, partner: ProgrammeRecord): number {
  const isCpa = partner.model === "cpa"
  const sumWith = (id: number, rate: Rate) =>
    playersOf(app, id).reduce((sum, player) => sum + earnedWith(player, isCpa, rate), 0)
  const rest = bloggersOf(app)(partner.id).reduce((sum, blogger) => {
    const { pct, cpa } = ownRate(blogger)
    // The agency's part is the difference of the rates: 30 against a blogger's 20 leaves 10 for
    // each credited player.
    return sum + sumWith(blogger.id, { pct: partner.rate_pct - pct, cpa: partner.cpa - cpa })
  }, 0)
  return (partner.before ?? 0) + sumWith(partner.id, ownRate(partner)) + rest
}

/** What players have brought until now stays shared as it was agreed then. */
export function changeBloggerCpa(app: Service, agency: ProgrammeRecord, blogger: ProgrammeRecord, cpa: number) {
  const sides = [agency, blogger]
  // Both totals are taken before the new rate is stored, and `before` then absorbs the difference.
  // With one credited player at 30, of which the blogger had 20, a change to 5 sets `before` to 15
  // for the blogger and -15 for the agency, so they still stand at 20 and 10. Players on hold at
  // that moment are credited at the new rate.
  const earned = sides.map((side) => earnedBy(app, side))
  programmes(app).put({ ...blogger, blogger_cpa: cpa })
  sides.forEach(({ id }, at) => {
    // Read afresh, because the blogger's record has just been replaced and the one passed in still
    // has the old rate.
    const side = programmes(app).get(id)!
    programmes(app).put({ ...side, before: (side.before ?? 0) + earned[at]! - earnedBy(app, side) })
  })
}

function balancesFor(app: Service, partner: ProgrammeRecord): PartnerBalances {
  const { paid = 0 } = partner
  const calc = earnedBy(app, partner) - paid
  // Below the minimum nothing is payable, and the balance waits for a later month.
  const isDue = calc >= PROGRAMME.payout_min * MILLION
  return { calc: calc / MILLION, payable: isDue ? calc / MILLION : 0, paid: paid / MILLION }
}

const percentOf = (part: number, whole: number) => (whole > 0 ? Math.round((part / whole) * 1000) / 10 : null)

function funnelOf({ clicks = 0 }: ProgrammeRecord, players: Player[]): PartnerFunnel {
  const registrations = players.length
  const ftd = players.filter(({ deposited }) => deposited).length
  // A registration counts as an opening too, which keeps the conversion from passing 100%.
  const opened = clicks + registrations
  return {
    clicks: opened,
    registrations,
    ftd,
    conversion: percentOf(registrations, opened),
    ftd_rate: percentOf(ftd, registrations),
  }
}

function countCpa(players: Player[]): CpaCounts {
  const counts: CpaCounts = { credited: 0, hold: 0, pending: 0, rejected: 0 }
  for (const { cpa } of players) counts[cpa]++
  return counts
}

export function partnerFor(app: Service, partner: ProgrammeRecord): Partner {
  const { id, kind, model, rate_pct, cpa, agency_id, share_pct, blogger_cpa, statements = [] } = partner
  const players = playersOf(app, id)
  const isCpa = model === "cpa"
  const agency = app.accounts.users.get(agency_id ?? 0)
  return {
    kind,
    share_pct,
    blogger_cpa,
    statements,
    terms: PROGRAMME,
    kind_title: kind === "agency" ? "Агентство" : "Блогер",
    program: { model, rate_pct, cpa },
    agency: agency && { username: agency.username },
    balances: balancesFor(app, partner),
    funnel: funnelOf(partner, players),
    cpa_counts: countCpa(players),
    players: players.map((player, at) => ({
      n: at + 1,
      cpa: isCpa ? player.cpa : undefined,
      contribution: earnedWith(player, isCpa, ownRate(partner)) / MILLION,
    })),
    bloggers: bloggersOf(app)(id).flatMap((blogger) => {
      const user = app.accounts.users.get(blogger.id)
      const theirs = playersOf(app, blogger.id)
      if (!user) return []
      const own = ownRate(blogger)
      return {
        id: blogger.id,
        username: user.username,
        cpa: own.cpa,
        share_pct: own.pct,
        players: theirs.length,
        balances: balancesFor(app, blogger),
        funnel: funnelOf(blogger, theirs),
        result: theirs.reduce((sum, { result }) => sum + result, 0) / MILLION,
        cpa_counts: countCpa(theirs),
      }
    }),
  }
}

export function payPartners(app: Service, month: string) {
  // Loops over a copy, as records are put back into the same table. Each partner is settled for
  // the whole unpaid balance; the month only labels the statement.
  for (const partner of [...programmes(app).values()]) {
    const { calc, payable } = balancesFor(app, partner)
    const { id, paid = 0, statements = [] } = partner
    if (calc === 0 || !app.accounts.users.get(id)) continue
    // When nothing is payable, the amount shown is the balance carried over, which can be
    // negative.
    const statement = {
      period: month,
      month: monthName(month),
      amount: payable || calc,
      status_title: payable ? "выплачено" : "перенесено",
    }
    const sum = Math.round(payable * MILLION)
    // Raising `paid` by the sum takes it off the balance, so the next run doesn't pay it again.
    programmes(app).put({ ...partner, paid: paid + sum, statements: [statement, ...statements] })
    if (!sum) continue
    give(
      app,
      id,
      { sum, type: "casino_referral", note: `Партнёрская программа за ${monthName(month)}` },
      { cashable: true },
    )
    tellPerson(app, id, `Партнёрская программа: за ${monthName(month)} вам пришло ${payable} USDT VLM.`)
  }
}
