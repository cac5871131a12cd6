import type { ServerTime } from "./common.ts"
import type { CasinoReferral } from "./partners.ts"

// Sums are in whole units of the currency, with fractions. Times are ISO texts with "Z".

export interface CasinoGame {
  id: string
  title: string
  /** "slot" without one; everything else is a table or crash game. */
  category?: string
  /** Smallest stake. */
  min_bet?: number
  /** "landscape" and "any" want the wide screen. */
  orientation?: string
  plays_7d?: number
  /** Background of the tile, and the picture in front of it. */
  cover?: string | null
  hero?: string | null
  badge?: string | null
  /** Shown, but can't be played yet. */
  soon?: boolean
  tagline?: string | null
  layout?: string | null
}

/** GET "/api/casino/provider" */
export interface CasinoCatalog {
  configured: boolean
  games: CasinoGame[]
  jackpot_vlm?: number
}

export interface RatingSettings {
  /** The prizes, from the first place down. */
  prizes?: number[]
  /** Below it a place wins nothing. */
  min_turnover?: number
  /** How many the table shows. */
  places?: number
}

export interface WelcomeTerms {
  spins: number
  spin_value: number
  /** To play them, and then to stake for what was won. */
  days: number
  /** Most that the spins can win. */
  win_cap: number
  /** So many times what was won has to be staked. */
  wager_x: number
  /** Most that arrives. */
  cap: number
}

export interface DepositTerms {
  pct: number
  min: number
  max: number
  wager_x: number
  days: number
  max_bet: number
}

/** GET "/api/casino-public/lobby" */
export interface CasinoLobby {
  games: CasinoGame[]
  jackpot_vlm?: number
  weekly_prize_vlm?: number
  /** In percent. */
  prize_split?: number[]
  rating?: RatingSettings | null
  ref_pct?: number
  offers?: CasinoOffers | null
}

export interface CasinoOffers {
  /** `claim_days`: after the registration. */
  welcome?: (WelcomeTerms & { claim_days: number }) | null
  deposit?: DepositTerms | null
}

/** One bet, as everybody sees it. */
export interface FeedEntry {
  /** "rgs:" and the id of a game in the catalogue, or the key of an in-house one. */
  game: string
  /** Only of those who agreed to be named. */
  user?: { display_name?: string }
  amount: number
  multiplier?: number
  jackpot?: boolean
  payout: number
}

/** GET "/api/casino/history" */
export interface CasinoHistoryReply {
  bets: CasinoBet[]
}

export interface CasinoBet {
  id: number
  game: string
  at: ServerTime
  amount: number
  multiplier: number | null
  settled: boolean
  payout: number
}

/** GET and POST "/api/legal/consent" */
export interface ConsentState {
  /** The rules have to be accepted before anybody plays for money. */
  needed: boolean
  edition: string
  accepted_edition?: string | null
}

/** GET "/api/casino" */
export interface CasinoSummary {
  balance: number
  /** Staked of one's own money since the 1st. */
  turnover_month: number
  feed?: FeedEntry[]
  bonus: CasinoBonusState | null
  bank: { paused: boolean }
  /** `public_feed`: others see the person's name. */
  limits: { public_feed: boolean }
  referral: CasinoReferral
  consent: ConsentState
  stats: { turnover: number; rounds: number; won: number; biggest_win: number; best_multiplier: number }
}

/** POST "/api/casino/provider/launch" */
export interface GameSession {
  session_id: number
  launch_url: string
}

/** What the page of a game tells the frame it is in. */
export type GameFrameMessage =
  | { type: "vellomirk:exit" }
  /** Whether the game draws the way out itself. */
  | { type: "vellomirk:chrome"; exit?: unknown }
  /** The round in play carries a win of so much. */
  | { type: "vellomirk:pending"; winMinor?: unknown; decimals?: unknown; demo?: unknown }
  /** The balance is too low; in hundredths. */
  | { type: "vellomirk:topup"; needMinor?: unknown }

export interface CasinoBonus {
  id: number
  /** "ready": staked for, on its way to the main balance. */
  status: "active" | "ready"
  source: "welcome" | "deposit" | "wheel"
  title: string
  balance: number
  /** The bonus money that was given. */
  cash?: number
  /** What earned it. */
  deposit?: number
  spins_total: number
  spins_left: number
  spin_value?: number
  /** All free spins go to the game of the first one. */
  game_id?: string | null
  wagered: number
  wager_need: number
  cap: number
  win_cap?: number
  min_stake: number
  expires_at: ServerTime
  /** "own": the person has to play for their own money too. */
  waits?: "own" | "box" | "limit"
  own_need?: number
  own_done?: number
}

/** What free spins have won waits for stakes of the person's own money. */
export interface AsideWinnings {
  id: number
  title: string
  won: number
  cap: number
  done: number
  need: number
  wager_x: number
  expires_at: ServerTime
}

export interface ClosedBonus {
  id: number
  title: string
  spins?: number
  cash?: number
  /** What has reached the main balance. */
  converted?: number
  closed_at: ServerTime
  status: "done" | "lost" | "cancelled" | "expired" | "refused"
}

export interface WheelPrize {
  /** "cash" is bonus money, all else free spins. */
  kind: string
  amount?: number
  spins?: number
  title: string
}

/** POST "/api/casino/wheel/spin" */
export interface WheelSpinReply {
  /** The prize's place in the drum. */
  sector: number
  prize: WheelPrize
}

export interface DepositBonusOffer extends DepositTerms {
  /** The bonus is offered at all. */
  on: boolean
  used: boolean
  /** The person wants it with the next deposit. */
  asked: boolean
}

/** GET "/api/casino/bonus" */
export interface CasinoBonusState {
  bonus?: CasinoBonus | null
  aside?: AsideWinnings | null
  queued?: { id: number; title: string; cash: number; wager_need: number; cap: number }[]
  history?: ClosedBonus[]
  terms?: { max_bet: number; wager_x: number; fs_wager_x: number; own_bets: number; days: number }
  /** `wheel`: the person has the wheel in place of them. */
  welcome?: WelcomeTerms & { can: boolean; taken: boolean; wheel: boolean }
  deposit?: DepositBonusOffer
  wheel?: { can: boolean; can_promo: boolean; promo?: string | null; drum?: WheelPrize[] }
}

/** POST "/api/casino/deposit-bonus" */
export interface DepositBonusReply {
  deposit: DepositBonusOffer
}

export interface LeaderboardRow {
  place: number
  me?: boolean
  user?: { display_name?: string }
  wagered: number
  /** False: the turnover is still too low for a prize. */
  qualifies?: boolean
}

/** GET "/api/casino/leaderboard" */
export interface Leaderboard extends RatingSettings {
  top: LeaderboardRow[]
}

export interface CasinoEvents {
  "casino:feed": FeedEntry
}

/** Who looks at the feed. */
export interface CasinoSignals {
  "casino:join": object
  "casino:leave": undefined
}
