import type { DepositTerms, WelcomeTerms, WheelPrize } from "../../contract/casino.ts"

// Easy to stake for: each bonus can be tried out to its end.

export const WELCOME: WelcomeTerms & { claim_days: number } = {
  spins: 10,
  spin_value: 0.2,
  claim_days: 7,
  days: 7,
  win_cap: 20,
  wager_x: 5,
  cap: 20,
}

export const DEPOSIT: DepositTerms = { pct: 100, min: 10, max: 100, wager_x: 5, days: 7, max_bet: 5 }

/** Of every bonus that plays on its own balance. `own_bets`: staked of one's own money before the wheel's moves on. */
export const BONUS = { max_bet: 5, wager_x: 5, fs_wager_x: 5, own_bets: 10, days: 14 }
export const MIN_BONUS_STAKE = 0.2
/** Most of a wheel's bonus that moves on. */
export const WHEEL_CAP = 250

export const RATING = { prizes: [500, 300, 200], min_turnover: 300, places: 10 }

const cash = (amount: number): WheelPrize => ({ kind: "cash", amount, title: `${amount} USDT VLM на бонусный баланс` })
const spins = (count: number): WheelPrize => ({ kind: "spins", spins: count, title: `${count} фриспинов` })
export const DRUM = [cash(10), spins(20), cash(25), spins(50), cash(50), spins(100), cash(250), spins(200)]
