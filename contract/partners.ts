// Sums are in whole units of the currency, with fractions; shares are in percent.

export interface PromoCode {
  code: string
  /** Only its owner sees it. */
  label?: string
  /** Switched off for good. */
  active: boolean
  /** Players who came with it. */
  registered: number
  link: string
}

/** The month that was paid last. */
export interface ReferralMonth {
  /** The month's name. */
  month: string
  ggr: number
  reward: number
  /** Below 0: to be covered by the months after it. */
  carry?: number
}

/** Somebody whom an agent lets share in the income of the branch. */
export interface AgentPartner {
  id: number
  username: string
  invited: number
  by_admin?: boolean
  /** Stakes minus winnings of the partner's players in this month. */
  ggr: number
  casino_pct: number
  p2p_pct: number
}

export interface AgentRecord {
  /** What the agent can share out. */
  pool: number
  p2p_pool: number
  partners: AgentPartner[]
  earned: number
  pending: number
  p2p_from_partners: number
  month: string
  ggr: number
  carry?: number
  /** What this month would pay so far. */
  expected: number
  last?: ReferralMonth | null
}

/** GET "/api/referral/me", and the answer to every change of codes and partners */
export interface ReferralCabinet {
  promo?: PromoCode[]
  agent?: AgentRecord
  rates?: { ordinary: number }
  my_agent?: { username: string }
  /** What the person's agent gives them. */
  casino_pct?: number
  p2p_pct?: number
}

/** Who has invited the person. */
export interface ReferrerInfo {
  set: boolean
  can_set: boolean
  handle?: string
  promo?: string
}

/** The invitations in GET "/api/casino" */
export interface CasinoReferral {
  /** The person's own; without it they can't invite anybody. */
  link?: string
  handle?: string
  pct?: number
  invited?: number
  playing?: number
  /** What this month would pay so far. */
  expected?: number
  earned?: number
  /** Below 0: friends have won more than they staked. */
  carry?: number
  months?: number
  last?: ReferralMonth | null
  cabinet?: ReferralCabinet
  me?: ReferrerInfo
}

/** POST "/api/ref/attach" */
export interface AttachReply {
  promo?: string
  handle?: string
}

export interface PartnerBalances {
  /** Below 0 when players have won. */
  calc: number
  /** On the 1st. */
  payable: number
  paid: number
}

export interface PartnerFunnel {
  clicks: number
  registrations: number
  conversion: number | null
  /** First deposits. */
  ftd: number
  ftd_rate: number | null
}

export type CpaStatus = "pending" | "hold" | "credited" | "rejected"
export type CpaCounts = Record<CpaStatus, number>

export interface AgencyBlogger {
  id: number
  username: string
  cpa: number
  share_pct: number
  players: number
  balances: PartnerBalances
  funnel: PartnerFunnel
  /** Stakes minus winnings of their players. */
  result: number
  cpa_counts: CpaCounts
}

/** Somebody who brings players under terms of their own. */
export interface Partner {
  kind: "blogger" | "agency"
  kind_title: string
  /** Any other model is the old one, paid by month. */
  program: { model: "revshare" | "cpa" | (string & {}); rate_pct: number; cpa: number }
  /** A blogger's own part. */
  share_pct?: number
  blogger_cpa?: number
  terms: { cpa_min_deposit: number; cpa_window_days: number; cpa_hold_days: number; payout_min: number }
  agency?: { username: string }
  balances: PartnerBalances
  funnel: PartnerFunnel
  cpa_counts: CpaCounts
  players: { n: number; cpa?: CpaStatus; contribution: number | null }[]
  bloggers: AgencyBlogger[]
  statements: { period: string; month: string; status_title: string; amount: number }[]
}

/** GET "/api/partners/me", and the answer to a changed blogger. Without `kind` the person is none. */
export type PartnerRecord = Partner | { kind?: null }
