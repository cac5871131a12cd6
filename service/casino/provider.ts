/*
 * Runs the sessions of the casino's games, from launch to close. Launching checks the person and
 * hands out a secret; the page then sends that secret with each request instead of a sign-in. A
 * spin takes the stake and fixes the outcome at once, but the win is paid only when the round is
 * settled: by the page, by the next spin, on closing, or by the clock when the page has gone
 * silent. The `turn` kept in the session decides which outcome comes next.
 */
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import type { GameSession } from "../../contract/casino.ts"
import { newSecret } from "../base/accounts.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { balanceOf, coins, MILLION, needVlm, readAmount } from "../people/balances.ts"
import { currentBonus, MIN_STAKE, SPIN } from "./bonus-records.ts"
import { coverOf, gameOf, isSlot } from "./games.ts"
import { checkAge, consentOf, houseOf } from "./players.ts"
import { openRoundOf, playRound, settleLate, settleRound } from "./rounds.ts"
import { BONUS } from "./terms.ts"

interface SessionRecord {
  id: number
  /** All that the game's page has. */
  secret: string
  user_id: number
  /** The sign-in that has opened it: with that one it ends. */
  auth_id: string
  game_id: string
  /** When one bonus ends, the next may go on in the same game. */
  on_bonus: boolean
  /**
   * Rounds begun so far. `playRound` takes it modulo its list of five multipliers, so turn 0
   * loses, turn 1 pays double, turn 4 triple, and turn 5 starts over.
   */
  turn: number
}

/**
 * In whole coins, unlike the stakes, which are millionths; hence the multiplication wherever the
 * two are compared.
 */
const MOST_STAKE = 1000
const sessionTable = ({ state }: Service) => state.table<SessionRecord>("casino_sessions")
const sessionsBySecret = shared((app) => sessionTable(app).index(({ secret }) => secret))

const bonusIsOver = () => new Failure(409, "Бонусный баланс закончился", "BONUS_OVER")

/** The bonus, when it may be played in this game. */
function bonusFor(app: Service, userId: number, gameId: string) {
  const bonus = currentBonus(app, userId)
  if (bonus?.state !== "active") throw bonusIsOver()
  if (!isSlot(gameOf(gameId))) throw badInput("На бонус играют только в слоты")
  // Free spins without a `game_id` fit any slot. Once none are left, the bonus balance isn't tied
  // to a game either.
  if (bonus.spins_left > 0 && (bonus.game_id ?? gameId) !== gameId) throw badInput("Фриспины — в другом слоте")
  return bonus
}

/** The pages of the games, and what they ask for. One page plays them all. */
export function provider(app: Service) {
  const { http, accounts, clock, state } = app
  const sessions = sessionTable(app)
  clock.everySecond(() => settleLate(app))

  http.post("/api/casino/provider/launch", ({ user, session, body }): GameSession => {
    checkAge(user)
    const game = gameOf(body.game_id)
    if (body.mode !== "real" && body.mode !== "bonus") throw badInput("Так в эту игру не играют")
    if (consentOf(app, user.id).needed) throw new Failure(403, "Примите правила казино", "CONSENT_REQUIRED")
    if (houseOf(app).paused) throw new Failure(409, "Игры на паузе — попробуйте чуть позже")
    const on_bonus = body.mode === "bonus"
    // Called only for its refusals; each spin checks the bonus again, as it may end while the game
    // is open.
    if (on_bonus) bonusFor(app, user.id, game.id)
    const secret = newSecret()
    const id = state.nextId("casino_sessions")
    sessions.put({ id, secret, user_id: user.id, auth_id: session.id, game_id: game.id, on_bonus, turn: 0 })
    return { session_id: id, launch_url: `/api/casino/game?s=${secret}` }
  })

  // Closing pays an open round at once, without waiting for the reels.
  const close = (id: number) => {
    const round = openRoundOf(app, id)
    sessions.remove(id)
    if (round) settleRound(app, round)
  }
  http.post("/api/casino/provider/close", ({ user, body }) => {
    const id = Number(body.session_id)
    // A session that is closed already is no error.
    if (sessions.get(id)?.user_id === user.id) close(id)
  })

  const open = (secret: unknown) => {
    const session = sessionsBySecret(app)(String(secret))[0]
    // The sign-in is looked up on each request, so signing out shuts the game although its session
    // record is still there.
    if (!session || !accounts.sessions.get(session.auth_id)) throw notFound("Игра закрыта")
    return session
  }

  // Reads bonus, balance and round afresh, so it may be given a session object from before the
  // spin. `least` is in coins, and while free spins last it is exactly the value of one spin.
  const stateFor = ({ id, user_id, game_id, on_bonus }: SessionRecord) => {
    const { title, min_bet = 0, bare = false } = gameOf(game_id)
    const bonus = on_bonus ? currentBonus(app, user_id) : undefined
    const spins = bonus?.spins_left ?? 0
    const least = on_bonus ? Math.max(MIN_STAKE / MILLION, min_bet) : min_bet
    const round = openRoundOf(app, id)
    return {
      title,
      bare,
      cover: coverOf(game_id),
      balance: (on_bonus ? (bonus?.balance ?? 0) : balanceOf(app, user_id)) / MILLION,
      least: spins > 0 ? SPIN / MILLION : least,
      spins,
      round: round && { id: round.id, payout: round.payout + round.jackpot },
    }
  }

  http.open.get("/api/casino/game", async ({ query }) => {
    const { slow } = gameOf(open(query.s).game_id)
    if (slow) await new Promise<void>((done) => clock.after(slow, done))
    const page = await readFile(join(import.meta.dirname, "game.html"), "utf8")
    return new Response(page, {
      headers: {
        "Content-Type": "text/html; charset=utf-8",
        "Cache-Control": "no-store",
        // To the client it is a foreign page, without its storage.
        "Content-Security-Policy": "sandbox allow-scripts",
      },
    })
  })

  http.open.post("/api/casino/game/state", ({ body }) => stateFor(open(body.secret)))

  http.open.post("/api/casino/game/spin", ({ body }) => {
    const session = open(body.secret)
    const { id, user_id, game_id, on_bonus, turn } = session
    const unpaid = openRoundOf(app, id)
    // Before the pause check, so a win is paid even during a pause, and before the balance is
    // read, so it can cover the next stake. It also leaves at most one open round per session.
    if (unpaid) settleRound(app, unpaid)
    if (houseOf(app).paused) throw new Failure(409, "Игры на паузе — попробуйте чуть позже")

    const stake = readAmount(body.stake)
    const { least } = stateFor(session)
    // The negated range refuses NaN as well.
    if (!(stake >= least * MILLION && stake <= MOST_STAKE * MILLION))
      throw badInput(`Ставка — от ${coins(least * MILLION)} до ${coins(MOST_STAKE * MILLION)}`)
    const bonus = on_bonus ? bonusFor(app, user_id, game_id) : undefined
    if (bonus) {
      // A free spin has one fixed stake; after the spins any stake up to the bonus limit will do.
      // The balance matters only then, as the next check shows.
      if (bonus.spins_left > 0 ? stake !== SPIN : stake > BONUS.max_bet * MILLION)
        throw badInput(`На бонус ставят до ${coins(BONUS.max_bet * MILLION)}`)
      if (bonus.spins_left === 0 && bonus.balance < stake) throw needVlm(stake - bonus.balance, stake)
    } else if (balanceOf(app, user_id) < stake) throw needVlm(stake - balanceOf(app, user_id), stake)
    // The raised count is stored, while `playRound` still gets the old one, so a session's first
    // round is turn 0.
    sessions.put({ ...session, turn: turn + 1 })
    playRound(app, { user_id, session_id: id, game_id, bonus_id: bonus?.id }, stake, turn)
    return stateFor(session)
  })

  /** The reels stand still. */
  http.open.post("/api/casino/game/settle", ({ body }) => {
    const session = open(body.secret)
    const round = openRoundOf(app, session.id)
    // The page names the round it means: a belated request for an earlier round must not pay the
    // current one before its reels stop.
    if (round && round.id === body.round) settleRound(app, round)
    return stateFor(session)
  })
}
