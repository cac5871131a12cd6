import { isoTime } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"
import { type Held, MILLION, refund, take } from "../people/balances.ts"
import { countOwnStake, getBonus, payToBonus, stakeOnBonus } from "./bonus-records.ts"
import { tellFeed } from "./feed.ts"
import { gameOf, isSlot } from "./games.ts"
import { changeHouse, houseOf, JACKPOT, monthOf } from "./players.ts"

// Sums are millionths.

interface RoundRecord extends Held {
  id: number
  user_id: number
  session_id: number
  game_id: string
  /** Played on this bonus, not for the person's own money. */
  bonus_id?: number
  at: number
  /** `sum` is the stake. */
  multiplier: number
  payout: number
  jackpot: number
  settled: boolean
}

/** What somebody has staked of their own money in a month, and what it has won. */
export interface MonthRecord {
  id: string
  /** Below 0 for the invented players. */
  user_id: number
  month: string
  staked: number
  won: number
}

/** The game's own turn: whoever tries it out knows what comes. */
const TURNS = [0, 2, 0, 0, 3]
const REELS_MS = 10_000
/** The stake that wins the jackpot. */
const JACKPOT_STAKE = 7.77 * MILLION
const JACKPOT_FROM = 0.5 * MILLION
const JACKPOT_SHARE = 0.01

const rounds = ({ state }: Service) => state.table<RoundRecord>("casino_rounds")
export const roundsOf = shared((app) => rounds(app).index(({ user_id }) => user_id))
const openRounds = shared((app) => rounds(app).index(({ settled }) => settled))
const months = ({ state }: Service) => state.table<MonthRecord>("casino_months")
export const monthsIn = shared((app) => months(app).index(({ month }) => month))

const monthsOf = shared((app) => months(app).index(({ user_id }) => user_id))

/** What the house has won of somebody's own money in a month, or since they play. */
export function incomeIn(app: Service, userId: number, month: string) {
  const { staked = 0, won = 0 } = months(app).get(`${month} ${userId}`) ?? {}
  return staked - won
}
export const incomeOf = (app: Service, userId: number) =>
  monthsOf(app)(userId).reduce((sum, { staked, won }) => sum + staked - won, 0)

export const turnoverOf = (app: Service, userId: number) =>
  months(app).get(`${monthOf(app.clock.now())} ${userId}`)?.staked ?? 0

export function countInMonth(app: Service, userId: number, { staked = 0, won = 0 }) {
  const month = monthOf(app.clock.now())
  const id = `${month} ${userId}`
  const old = months(app).get(id)
  months(app).put({ id, user_id: userId, month, staked: (old?.staked ?? 0) + staked, won: (old?.won ?? 0) + won })
}

export const openRoundOf = (app: Service, sessionId: number) =>
  openRounds(app)(false).find(({ session_id }) => session_id === sessionId)

function playOwn(app: Service, userId: number, gameId: string, stake: number): Held & { jackpot: number } {
  const game = gameOf(gameId)
  const { held } = take(app, userId, { sum: stake, type: "casino_bet", note: game.title })
  countInMonth(app, userId, { staked: stake })
  countOwnStake(app, userId, stake, isSlot(game))
  if (!isSlot(game) || stake < JACKPOT_FROM) return { ...held, jackpot: 0 }
  const pool = houseOf(app).jackpot + Math.round(stake * JACKPOT_SHARE)
  const jackpot = stake === JACKPOT_STAKE ? pool : 0
  changeHouse(app, { jackpot: jackpot ? JACKPOT : pool })
  return { ...held, jackpot }
}

/** The stake is paid now, what it wins when the reels stand still. `turn`: the round's place in its session. */
export function playRound(
  app: Service,
  place: Pick<RoundRecord, "user_id" | "session_id" | "game_id" | "bonus_id">,
  stake: number,
  turn: number,
): RoundRecord {
  const bonus = getBonus(app, place.bonus_id)
  if (bonus) stakeOnBonus(app, bonus, place.game_id, stake)
  const paid = bonus ? { sum: stake, cashable: 0, jackpot: 0 } : playOwn(app, place.user_id, place.game_id, stake)
  const multiplier = TURNS[turn % TURNS.length]!
  return rounds(app).put({
    ...place,
    ...paid,
    multiplier,
    payout: stake * multiplier,
    at: app.clock.now(),
    settled: false,
    id: app.state.nextId("casino_rounds"),
  })
}

/** What an invented player has played before. */
export function inventRound(app: Service, userId: number, at: number, { staked = 0, won = 0 }) {
  rounds(app).put({
    id: app.state.nextId("casino_rounds"),
    user_id: userId,
    session_id: 0,
    game_id: "golden-tiger",
    at,
    sum: staked,
    cashable: 0,
    multiplier: won / staked,
    payout: won,
    jackpot: 0,
    settled: true,
  })
  countInMonth(app, userId, { staked, won })
}

/** Pays what the round has won, once. */
export function settleRound(app: Service, round: RoundRecord) {
  const { user_id, game_id, bonus_id, sum, cashable, payout, jackpot, multiplier } = round
  rounds(app).put({ ...round, settled: true })
  if (bonus_id !== undefined) {
    payToBonus(
      app,
      bonus_id,
      payout,
      openRounds(app)(false).some((round) => round.bonus_id === bonus_id),
    )
  } else {
    const note = gameOf(game_id).title
    // Only the profit can be withdrawn: the stake comes back as the coins it was.
    refund(app, user_id, { sum: payout, cashable: payout && cashable + payout - sum }, { type: "casino_win", note })
    refund(app, user_id, { sum: jackpot, cashable: jackpot }, { type: "casino_jackpot", note })
    countInMonth(app, user_id, { won: payout })
  }
  const won = (payout + jackpot) / MILLION
  tellFeed(app, user_id, {
    game: `rgs:${game_id}`,
    amount: sum / MILLION,
    multiplier,
    payout: won,
    jackpot: jackpot > 0,
  })
}

/** Tabs die, and whoever has signed out can't close a game any more. */
export function settleLate(app: Service) {
  for (const round of openRounds(app)(false)) if (round.at + REELS_MS <= app.clock.now()) settleRound(app, round)
}

export const betsOf = (app: Service, userId: number) =>
  roundsOf(app)(userId)
    .slice(-100)
    .reverse()
    .map(({ id, game_id, at, sum, multiplier, settled, payout, jackpot }) => ({
      id,
      game: `rgs:${game_id}`,
      at: isoTime(at),
      amount: sum / MILLION,
      settled,
      multiplier: settled ? multiplier : null,
      payout: settled ? (payout + jackpot) / MILLION : 0,
    }))

/** Of play for one's own money. */
export function statsOf(app: Service, userId: number) {
  const own = roundsOf(app)(userId).filter(({ bonus_id, settled }) => bonus_id === undefined && settled)
  const most = (values: number[]) => Math.max(0, ...values)
  const total = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / MILLION
  return {
    turnover: total(own.map(({ sum }) => sum)),
    rounds: own.length,
    won: total(own.map(({ payout, jackpot }) => payout + jackpot)),
    biggest_win: most(own.map(({ payout, jackpot }) => payout + jackpot)) / MILLION,
    best_multiplier: most(own.map(({ multiplier }) => multiplier)),
  }
}
