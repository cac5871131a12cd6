/*
 * Works out and pays what inviters get from the casino's monthly income with the players they
 * brought. That income is multiplied by the inviter's percentage and set against a ledger, where a
 * loss is carried until later income covers it. An agent has a second ledger for the income that
 * comes through their partners. The cabinet figures run the same sums on the current month without
 * saving, while payInviters closes a finished month, stores the ledgers and credits the balances.
 */
import type { CasinoReferral, ReferralMonth } from "../../contract/partners.ts"
import { inviterOf } from "../account/invitations.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY, timeMs } from "../base/clock.ts"
import { RULES } from "../base/rules.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { coins, give, MILLION } from "../people/balances.ts"
import { hasProgramme } from "./partners-programme.ts"
import { monthName, monthOf } from "./players.ts"
import { incomeIn, monthsIn, roundsOf } from "./rounds.ts"

// What a person gets of the casino's income with those they have invited. Sums are millionths.

interface Ledger {
  earned: number
  /** Below 0: what players have won has to be covered first. */
  carry: number
  last?: ReferralMonth
}

export interface EarningsRecord {
  /** The user's id. */
  id: number
  friends: Ledger
  /** Of an agent: with the players of the partners. */
  branch: Ledger
}

export interface AgentPowers {
  /** The user's id. */
  id: number
  pool: number
  p2p_pool: number
}

export interface BranchRecord {
  /** The partner's user id. */
  id: number
  agent_id: number
  casino_pct: number
  p2p_pct: number
  by_admin?: boolean
}

/**
 * One object stands in for everybody without a record, so a ledger must not be changed in place;
 * closeLedger returns a new one instead.
 */
const NOTHING: Ledger = { earned: 0, carry: 0 }

export const agents = ({ state }: Service) => state.table<AgentPowers>("casino_agents")
export const branches = ({ state }: Service) => state.table<BranchRecord>("casino_branches")
export const branchOf = shared((app) => branches(app).index(({ agent_id }) => agent_id))
const earnings = ({ state }: Service) => state.table<EarningsRecord>("casino_earnings")
export const earningsOf = (app: Service, userId: number): EarningsRecord =>
  earnings(app).get(userId) ?? { id: userId, friends: NOTHING, branch: NOTHING }

/** Players who came with the code of somebody under a programme bring their income there. */
export function friendsOf(app: Service, userId: number): number[] {
  // A player who came by promo code to somebody in the programme is counted there. Counting them
  // here too would pay twice for the same income.
  const inProgramme = hasProgramme(app, userId)
  return [...app.accounts.logins.values()].flatMap(({ id }) => {
    const { inviter, promo } = inviterOf(app, id)
    return inviter?.id === userId && !(promo && inProgramme) ? id : []
  })
}

/** `share`: the part of `ggr` that the person gets. */
interface Income {
  ggr: number
  share: number
}

export function friendsIncome(app: Service, userId: number, month: string): number {
  const begins = Date.parse(`${month}-01T00:00:00Z`)
  // The window is ref_months of 30 days each from the registration, compared with the start of the
  // month. One that ends on the 2nd therefore still counts that whole month.
  const isCounted = (id: number) => {
    const { created_at = "" } = app.accounts.users.get(id) ?? {}
    return timeMs(created_at) + RULES.casino.ref_months * 30 * DAY > begins
  }
  return friendsOf(app, userId)
    .filter(isCounted)
    .reduce((sum, id) => sum + incomeIn(app, id, month), 0)
}

export const shareOf = (app: Service, userId: number): number =>
  agents(app).get(userId)?.pool ?? branches(app).get(userId)?.casino_pct ?? RULES.casino.ref_pct

function ownIncome(app: Service, userId: number, month: string): Income {
  const ggr = friendsIncome(app, userId, month)
  return { ggr, share: (ggr * shareOf(app, userId)) / 100 }
}

/** An agent gives a part of the pool to the partner who has invited the trader. */
export function traderSharesOf(app: Service, inviterId: number): { user_id: number; pct: number }[] | undefined {
  // An agent's own invitation takes the whole p2p_pool. Otherwise the two shares add up to it:
  // with a pool of 1 and 0.4 for the partner, the agent gets 0.6.
  const own = agents(app).get(inviterId)
  if (own) return [{ user_id: inviterId, pct: own.p2p_pool }]
  const { agent_id = 0, p2p_pct = 0 } = branches(app).get(inviterId) ?? {}
  const agent = agents(app).get(agent_id)
  if (!agent) return undefined
  return [
    { user_id: inviterId, pct: p2p_pct },
    { user_id: agent_id, pct: agent.p2p_pool - p2p_pct },
  ]
}

export function branchIncome(app: Service, agentId: number, month: string): Income {
  const pool = agents(app).get(agentId)?.pool ?? 0
  const income = { ggr: 0, share: 0 }
  for (const { id, casino_pct } of branchOf(app)(agentId)) {
    const ggr = friendsIncome(app, id, month)
    income.ggr += ggr
    // A partner whose percentage exceeds the pool leaves the agent nothing rather than a debt.
    // Losses enter both sums, so the share can be negative while ggr is not: 100 at 15% and -90 at
    // 20% give ggr 10 and share -3, which dueOf turns into 0.
    income.share += (ggr * Math.max(0, pool - casino_pct)) / 100
  }
  return income
}

/** What a month pays: nothing before the minus of the months before it is covered. */
export const dueOf = ({ carry }: Ledger, { ggr, share }: Income): number =>
  ggr + carry > 0 ? Math.max(0, Math.floor((share * (ggr + carry)) / ggr)) : 0

function closeLedger(ledger: Ledger, income: Income, month: string): [next: Ledger, reward: number] {
  // With a carry of -50, ggr 80 and share 8, only 30 of the 80 counts, so the reward is 8 * 30 /
  // 80 = 3. Carry never rises above 0, so a positive sum means that ggr is positive too and the
  // division can't meet a zero.
  const reward = dueOf(ledger, income)
  const carry = Math.min(0, ledger.carry + income.ggr)
  // A month without income leaves the ledger as it was, and `last` keeps showing the latest month
  // that had some.
  if (income.ggr === 0) return [ledger, 0]
  const last = {
    month: monthName(month),
    ggr: income.ggr / MILLION,
    reward: reward / MILLION,
    carry: carry / MILLION,
  }
  return [{ earned: ledger.earned + reward, carry, last }, reward]
}

/** Pays what a month that is over has earned. */
export function payInviters(app: Service, month: string) {
  // A set, because closing a ledger twice would add the same month twice. For the same reason this
  // function has to run once per month.
  const inviters = new Set<number>()
  for (const { user_id } of monthsIn(app)(month)) {
    const { inviter } = inviterOf(app, user_id)
    if (!inviter) continue
    inviters.add(inviter.id)
    // The agent's branch has to close even when none of the agent's own friends played.
    const { agent_id } = branches(app).get(inviter.id) ?? {}
    if (agent_id) inviters.add(agent_id)
  }
  for (const id of inviters) {
    const old = earningsOf(app, id)
    const [friends, reward] = closeLedger(old.friends, ownIncome(app, id, month), month)
    const [branch, fromBranch] = closeLedger(old.branch, branchIncome(app, id, month), month)
    // Saved even if nothing is paid, since a new minus has to reach the next month.
    earnings(app).put({ id, friends, branch })
    const sum = reward + fromBranch
    if (sum === 0) continue
    give(app, id, { sum, type: "casino_referral", note: `За ${monthName(month)}` }, { cashable: true })
    tellPerson(app, id, `За игры друзей в казино вам пришло ${coins(sum)}.`)
  }
}

/** An inviter can be named so long after the registration, and before the first bet. */
const ATTACH_MS = 72 * 3600_000

export function mayNameInviter(app: Service, { id, created_at }: UserRecord): boolean {
  const { inviter, promo } = inviterOf(app, id)
  const age = app.clock.now() - timeMs(created_at)
  return !inviter && !promo && age < ATTACH_MS && roundsOf(app)(id).length === 0
}

export function figuresFor(app: Service, user: UserRecord, origin: string): CasinoReferral {
  const month = monthOf(app.clock.now())
  const friends = friendsOf(app, user.id)
  const { friends: ledger } = earningsOf(app, user.id)
  // The month is still running, so these are the figures it would close with if it ended now. They
  // cover the friends' ledger and not the branch.
  const income = ownIncome(app, user.id, month)
  const { inviter, promo } = inviterOf(app, user.id)
  return {
    link: `${origin}/casino?ref=${user.username}`,
    handle: user.username,
    pct: shareOf(app, user.id),
    invited: friends.length,
    playing: friends.filter((id) => roundsOf(app)(id).length > 0).length,
    expected: dueOf(ledger, income) / MILLION,
    earned: ledger.earned / MILLION,
    carry: Math.min(0, ledger.carry + income.ggr) / MILLION,
    months: RULES.casino.ref_months,
    last: ledger.last,
    me: {
      set: inviter !== undefined || promo !== undefined,
      can_set: mayNameInviter(app, user),
      handle: inviter?.username,
      promo,
    },
  }
}
