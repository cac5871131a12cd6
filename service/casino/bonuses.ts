/*
 * Decides when a person may have a bonus and serves the routes for it, while the records
 * themselves are changed through bonus-records.ts. A claim, a wheel spin or a deposit that was
 * asked to count first marks the player, then calls grant, which starts the bonus or queues it
 * behind the current one. bonusStateFor builds the reply for the page, and the claim, promo and
 * wheel routes check the same flags it shows. A tick each second closes what has expired and
 * converts what is due. Sums are millionths inside and coins in the replies.
 */
import type {
  AsideWinnings,
  CasinoBonus,
  CasinoBonusState,
  ClosedBonus,
  DepositBonusOffer,
  DepositBonusReply,
  WheelSpinReply,
} from "../../contract/casino.ts"
import { findPromo, inviterOf, PROMO_WHEEL } from "../account/invitations.ts"
import { DAY, isoTime, timeMs } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { type BalanceEntry, entryListeners, MILLION } from "../people/balances.ts"
import {
  type BonusRecord,
  bonusesOf,
  closeBonus,
  currentBonus,
  grant,
  isOpen,
  MIN_STAKE,
  moveBonuses,
} from "./bonus-records.ts"
import { changePlayer, checkAge, playerOf } from "./players.ts"
import { roundsOf } from "./rounds.ts"
import { BONUS, DEPOSIT, DRUM, WELCOME, WHEEL_CAP } from "./terms.ts"

/** What takes money out before the deposit bonus is staked for. */
const LEAVES: BalanceEntry["type"][] = ["withdraw", "transfer", "p2p_lock"]

/**
 * Meant for the current bonus, so any state but "ready" is reported as active. In waits, "own"
 * says that stakes of the person's own money are still short, "box" that moves_at is set and the
 * transfer is coming.
 */
function bonusFor(bonus: BonusRecord): CasinoBonus {
  const { state, balance, cash, deposit = 0, wagered, wager_need, cap, own_need, own_done, moves_at } = bonus
  const { id, source, title, spins_total, spins_left, game_id, expires_at } = bonus
  return {
    id,
    source,
    title,
    spins_total,
    spins_left,
    game_id,
    status: state === "ready" ? "ready" : "active",
    balance: balance / MILLION,
    cash: cash / MILLION,
    deposit: deposit / MILLION,
    spin_value: WELCOME.spin_value,
    wagered: wagered / MILLION,
    wager_need: wager_need / MILLION,
    cap: cap / MILLION,
    win_cap: WELCOME.win_cap,
    min_stake: MIN_STAKE / MILLION,
    expires_at: isoTime(expires_at),
    waits: state !== "ready" ? undefined : moves_at === undefined ? "own" : "box",
    own_need: own_need / MILLION,
    own_done: own_done / MILLION,
  }
}

/**
 * Here balance is what the welcome spins have won, and wagered counts the person's own stakes in
 * slots. With 2 won and a wager_x of 5, need is 10.
 */
const asideFor = ({ id, title, balance, cap, wagered, wager_need, expires_at }: BonusRecord): AsideWinnings => ({
  id,
  title,
  wager_x: WELCOME.wager_x,
  expires_at: isoTime(expires_at),
  won: balance / MILLION,
  cap: cap / MILLION,
  done: wagered / MILLION,
  need: wager_need / MILLION,
})

/**
 * Needs a closed record: closeBonus writes the final status and closed_at together, and both the
 * cast and the "!" rely on that. A bonus that was never paid out has no converted, which counts as
 * 0.
 */
const closedFor = ({ id, title, spins_total, cash, converted = 0, closed_at, state }: BonusRecord): ClosedBonus => ({
  id,
  title,
  spins: spins_total,
  closed_at: isoTime(closed_at!),
  status: state as ClosedBonus["status"],
  cash: cash / MILLION,
  converted: converted / MILLION,
})

/** Milliseconds since the registration. */
function ageOf({ accounts, clock }: Service, userId: number) {
  return clock.now() - timeMs(accounts.users.get(userId)!.created_at)
}

const depositFor = (app: Service, userId: number): DepositBonusOffer => {
  const { deposit_used = false, deposit_asked = false } = playerOf(app, userId)
  return { ...DEPOSIT, on: true, used: deposit_used, asked: deposit_asked }
}

/**
 * The routes below check welcome.can, wheel.can and wheel.can_promo, so a condition changed here
 * changes who gets a bonus, not just what the page shows. Spins and wheel shut each other out: a
 * promo turns off welcome.can, and taken spins turn off can_promo.
 */
export function bonusStateFor(app: Service, userId: number): CasinoBonusState {
  const { promo, wheel_spun = false, welcome_taken = false } = playerOf(app, userId)
  const all = bonusesOf(app)(userId)
  const current = currentBonus(app, userId)
  const aside = all.find(({ state }) => state === "aside")
  const isNew = ageOf(app, userId) < PROMO_WHEEL.days * DAY
  return {
    bonus: current ? bonusFor(current) : null,
    aside: aside ? asideFor(aside) : null,
    queued: all
      .filter(({ state }) => state === "queued")
      .map(({ id, title, cash, wager_need, cap }) => ({
        id,
        title,
        cash: cash / MILLION,
        wager_need: wager_need / MILLION,
        cap: cap / MILLION,
      })),
    history: all
      .filter((bonus) => !isOpen(bonus))
      .map(closedFor)
      .reverse(),
    terms: BONUS,
    welcome: {
      ...WELCOME,
      can: !promo && !welcome_taken && ageOf(app, userId) < WELCOME.claim_days * DAY,
      taken: welcome_taken,
      wheel: promo !== undefined,
    },
    deposit: depositFor(app, userId),
    wheel: {
      can: promo !== undefined && !wheel_spun && isNew,
      can_promo: !promo && !welcome_taken && isNew && roundsOf(app)(userId).length === 0,
      promo: promo ?? null,
      drum: DRUM,
    },
  }
}

const notNow = (text: string) => new Failure(409, text, "BONUS_CLOSED")

export function bonuses(app: Service) {
  const { http, clock, accounts } = app
  // Expiry and transfer come on the first tick at or after their time, not at the moment itself.
  clock.everySecond(() => moveBonuses(app))

  entryListeners(app).push(({ user_id, type, sum }) => {
    const { deposit_asked } = playerOf(app, user_id)
    // A deposit under the minimum leaves the request standing for a later one.
    if (type === "deposit" && deposit_asked && sum >= DEPOSIT.min * MILLION) {
      // The request is cleared before the grant, so one deposit earns the bonus and the next does
      // not. Of 9, 20 and 20, with 9 under the minimum, the first 20 counts.
      changePlayer(app, user_id, { deposit_asked: false, deposit_used: true })
      // Rounded down to keep whole millionths.
      const cash = Math.min(DEPOSIT.max * MILLION, Math.floor((sum * DEPOSIT.pct) / 100))
      const title = `Бонус +${DEPOSIT.pct}% к пополнению`
      const wager_need = cash * DEPOSIT.wager_x
      // The cap is the deposit itself: whatever the bonus wins, no more than was put in can be
      // converted.
      grant(app, { user_id, source: "deposit", title, cash, deposit: sum, wager_need, cap: sum, days: DEPOSIT.days })
    }
    // A received transfer has a positive sum and burns nothing.
    if (sum >= 0 || !LEAVES.includes(type)) return
    // A queued bonus burns too, though it has not begun. A "ready" one is spared, since its stakes
    // have been made.
    for (const bonus of bonusesOf(app)(user_id))
      if (bonus.source === "deposit" && (bonus.state === "active" || bonus.state === "queued"))
        closeBonus(app, bonus, "lost", `${bonus.title} сгорел: деньги ушли с баланса до отыгрыша.`)
  })

  http.get("/api/casino/bonus", ({ user }): CasinoBonusState => {
    checkAge(user)
    return bonusStateFor(app, user.id)
  })

  http.post("/api/casino/welcome/claim", ({ user }) => {
    checkAge(user)
    if (!bonusStateFor(app, user.id).welcome!.can) throw notNow("Фриспины уже не забрать")
    // Marked before the grant, with no await since the check, so a second request finds the spins
    // taken.
    changePlayer(app, user.id, { welcome_taken: true })
    const title = `${WELCOME.spins} фриспинов за регистрацию`
    const terms = { spins_total: WELCOME.spins, cap: WELCOME.cap * MILLION, days: WELCOME.days }
    grant(app, { user_id: user.id, source: "welcome", title, ...terms })
  })

  http.post("/api/casino/bonus/cancel", ({ user, body }) => {
    // Without an id the current bonus is meant; a queued or aside one has to be named. The search
    // stays among the person's own, so another's id is answered like an unknown one.
    const id = body.id ?? currentBonus(app, user.id)?.id
    const bonus = bonusesOf(app)(user.id).find((own) => own.id === id)
    if (!bonus) throw notFound("Такого бонуса нет")
    if (!isOpen(bonus)) throw notNow("Этот бонус уже закрыт")
    // If this one was playing, closeBonus starts the next in the queue.
    closeBonus(app, bonus, "cancelled")
  })

  http.post("/api/casino/deposit-bonus", ({ user, body }): DepositBonusReply => {
    checkAge(user)
    if (playerOf(app, user.id).deposit_used) throw notNow("Этот бонус вы уже получили")
    // Only the wish is stored; the bonus comes with a later deposit. Anything but true takes the
    // wish back.
    changePlayer(app, user.id, { deposit_asked: body.on === true })
    return { deposit: depositFor(app, user.id) }
  })

  http.post("/api/casino/promo", ({ user, body }) => {
    checkAge(user)
    const promo = findPromo(app, String(body.code ?? ""))
    if (!promo || promo.off || promo.owner_id === user.id) throw badInput("Такого промокода нет")
    if (!bonusStateFor(app, user.id).wheel!.can_promo) throw notNow("Промокод вводят один раз, до первой ставки")
    // This closes the welcome spins to the person and opens the wheel.
    changePlayer(app, user.id, { promo: promo.id })
    // Whom they have named before stays their inviter.
    const login = accounts.logins.get(user.id)
    if (login && !inviterOf(app, user.id).inviter) accounts.logins.put({ ...login, ref: promo.id })
  })

  http.post("/api/casino/wheel/spin", ({ user }): WheelSpinReply => {
    checkAge(user)
    if (!bonusStateFor(app, user.id).wheel!.can) throw notNow("Колесо крутят один раз")
    changePlayer(app, user.id, { wheel_spun: true })
    // Each next person gets the next prize.
    const sector = user.id % DRUM.length
    const prize = DRUM[sector]!
    // A prize of free spins alone has no amount, so cash and wager_need start at 0, and the need
    // is set later from what the spins win.
    const cash = (prize.amount ?? 0) * MILLION
    const terms = { cap: WHEEL_CAP * MILLION, own_need: BONUS.own_bets * MILLION, wager_need: cash * BONUS.wager_x }
    grant(app, { user_id: user.id, source: "wheel", title: "Приз колеса", cash, spins_total: prize.spins, ...terms })
    return { sector, prize }
  })
}
