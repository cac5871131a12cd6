import type { CasinoBonus, ClosedBonus } from "../../contract/casino.ts"
import { DAY } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { coins, give, MILLION } from "../people/balances.ts"
import { BONUS, MIN_BONUS_STAKE, WELCOME } from "./terms.ts"

// Sums are millionths.

export interface BonusRecord {
  id: number
  user_id: number
  source: CasinoBonus["source"]
  title: string
  /** "aside": what the welcome spins have won waits for stakes of the person's own money. */
  state: "queued" | "active" | "ready" | "aside" | ClosedBonus["status"]
  balance: number
  /** The bonus money that was given. */
  cash: number
  /** The deposit that has earned it. */
  deposit?: number
  spins_total: number
  spins_left: number
  /** All free spins go to the game of the first. */
  game_id?: string
  /** "aside": of the person's own money. */
  wagered: number
  wager_need: number
  cap: number
  /** Staked of the person's own money, where that is asked for. */
  own_need: number
  own_done: number
  days: number
  /** Milliseconds, as all times here. */
  expires_at: number
  /** What waits for the transfer gets it then. */
  moves_at?: number
  converted?: number
  closed_at?: number
}

const MOVES_MS = 5000
export const MIN_STAKE = MIN_BONUS_STAKE * MILLION
export const SPIN = WELCOME.spin_value * MILLION

const bonusTable = ({ state }: Service) => state.table<BonusRecord>("casino_bonuses")
export const bonusesOf = shared((app) => bonusTable(app).index(({ user_id }) => user_id))
const bonusesIn = shared((app) => bonusTable(app).index(({ state }) => state))

export const getBonus = (app: Service, id: number | undefined) => bonusTable(app).get(id ?? 0)
export const currentBonus = (app: Service, userId: number) =>
  bonusesOf(app)(userId).find(({ state }) => state === "active" || state === "ready")
const asideOf = (app: Service, userId: number) => bonusesOf(app)(userId).find(({ state }) => state === "aside")
export const isOpen = ({ closed_at }: BonusRecord) => closed_at === undefined

function keep(app: Service, bonus: BonusRecord) {
  bonusTable(app).put(bonus)
  app.sockets.sendTo(bonus.user_id, "vlm:updated", () => ({ reason: "casino_bonus" }))
}

const start = (app: Service, bonus: BonusRecord) =>
  keep(app, { ...bonus, state: "active", expires_at: app.clock.now() + bonus.days * DAY })

function startNext(app: Service, userId: number) {
  const next = bonusesOf(app)(userId).find(({ state }) => state === "queued")
  if (next) start(app, next)
}

type Grant = Pick<BonusRecord, "user_id" | "source" | "title" | "cap"> & Partial<BonusRecord>

/** Only one plays at a time: the others begin when it ends. */
export function grant(app: Service, { cash = 0, spins_total = 0, ...fields }: Grant) {
  const bonus: BonusRecord = {
    state: "queued",
    balance: cash,
    cash,
    spins_total,
    spins_left: spins_total,
    wagered: 0,
    wager_need: 0,
    own_need: 0,
    own_done: 0,
    days: BONUS.days,
    expires_at: 0,
    ...fields,
    id: app.state.nextId("casino_bonuses"),
  }
  if (currentBonus(app, bonus.user_id)) keep(app, bonus)
  else start(app, bonus)
}

export function closeBonus(app: Service, bonus: BonusRecord, status: ClosedBonus["status"], notice?: string) {
  const { user_id, state } = bonus
  keep(app, { ...bonus, state: status, closed_at: app.clock.now() })
  if (notice) tellPerson(app, user_id, notice)
  if (state === "active" || state === "ready") startNext(app, user_id)
}

/** What may leave the bonus is the person's own from now on. */
function convert(app: Service, bonus: BonusRecord) {
  const converted = Math.min(bonus.balance, bonus.cap)
  give(app, bonus.user_id, { sum: converted, type: "casino_promo", note: bonus.title }, { cashable: true })
  const text = `${bonus.title}: ${coins(converted)} уже на основном балансе.`
  closeBonus(app, { ...bonus, converted }, "done", text)
}

/** Where the bonus stands after a stake or a round. */
function review(app: Service, bonus: BonusRecord, roundsOpen: boolean) {
  const { source, title, balance, spins_left, wagered, wager_need, own_need, own_done } = bonus
  if (bonus.state === "ready") {
    const isMet = own_done >= own_need && bonus.moves_at === undefined
    return keep(app, isMet ? { ...bonus, moves_at: app.clock.now() + MOVES_MS } : bonus)
  }
  if (spins_left > 0 || roundsOpen) return keep(app, bonus)
  const lost = () => closeBonus(app, bonus, "lost", `${title}: бонусный баланс закончился, бонус закрыт.`)
  if (source === "welcome") {
    if (balance === 0) return lost()
    const expires_at = app.clock.now() + WELCOME.days * DAY
    keep(app, { ...bonus, state: "aside", wager_need: balance * WELCOME.wager_x, expires_at })
    return startNext(app, bonus.user_id)
  }
  // What free spins have won is staked for as soon as it is known.
  if (wager_need === 0 && balance >= MIN_STAKE)
    return keep(app, { ...bonus, wager_need: balance * BONUS.fs_wager_x, wagered: 0 })
  if (wager_need > 0 && wagered >= wager_need && balance > 0)
    return review(app, { ...bonus, state: "ready" }, roundsOpen)
  if (balance < MIN_STAKE) return lost()
  keep(app, bonus)
}

/** A stake of so much, or a free spin, is taken from the bonus. */
export function stakeOnBonus(app: Service, bonus: BonusRecord, gameId: string, stake: number) {
  const isSpin = bonus.spins_left > 0
  keep(app, {
    ...bonus,
    ...(isSpin
      ? { spins_left: bonus.spins_left - 1, game_id: gameId }
      : { balance: bonus.balance - stake, wagered: bonus.wagered + stake }),
  })
}

export function payToBonus(app: Service, id: number | undefined, payout: number, roundsOpen: boolean) {
  const bonus = getBonus(app, id)
  // It may have been refused or have run out while the reels turned.
  if (!bonus || !isOpen(bonus)) return
  const most = bonus.source === "welcome" ? WELCOME.win_cap * MILLION : Number.POSITIVE_INFINITY
  review(app, { ...bonus, balance: Math.min(most, bonus.balance + payout) }, roundsOpen)
}

/** The person has staked their own money. */
export function countOwnStake(app: Service, userId: number, stake: number, inSlot: boolean) {
  const aside = inSlot && asideOf(app, userId)
  if (aside) {
    const next = { ...aside, wagered: aside.wagered + stake }
    if (next.wagered >= next.wager_need) convert(app, next)
    else keep(app, next)
  }
  const bonus = currentBonus(app, userId)
  if (!bonus || bonus.own_done >= bonus.own_need) return
  const next = { ...bonus, own_done: bonus.own_done + stake }
  if (bonus.state === "ready") review(app, next, false)
  else keep(app, next)
}

/** What has run out, and what has waited for its transfer. */
export function moveBonuses(app: Service) {
  const now = app.clock.now()
  for (const bonus of bonusesIn(app)("ready")) if (bonus.moves_at! <= now) convert(app, bonus)
  for (const state of ["active", "ready", "aside"] as const)
    for (const bonus of bonusesIn(app)(state))
      if (bonus.expires_at <= now && bonus.moves_at === undefined)
        closeBonus(app, bonus, "expired", `${bonus.title}: срок истёк, бонус закрыт.`)
}
