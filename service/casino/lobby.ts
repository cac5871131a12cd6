/*
 * Answers the read-only requests of the casino's pages: a player's summary, the game catalogue,
 * the public lobby and the bet history. The handlers write nothing themselves and gather their
 * figures from the neighbouring modules at the time of the request. Balances, turnover and the
 * jackpot are kept in millionths and divided by MILLION on the way out.
 */
import type { CasinoCatalog, CasinoHistoryReply, CasinoLobby, CasinoSummary } from "../../contract/casino.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { balanceOf, MILLION } from "../people/balances.ts"
import { bonusStateFor } from "./bonuses.ts"
import { lastBets } from "./feed.ts"
import { gamesFor } from "./games.ts"
import { referralFor } from "./partners.ts"
import { checkAge, consentOf, houseOf, playerOf } from "./players.ts"
import { betsOf, statsOf, turnoverOf } from "./rounds.ts"
import { DEPOSIT, RATING, WELCOME } from "./terms.ts"

export function lobby(app: Service) {
  const { http } = app

  http.get("/api/casino", ({ user, origin }): CasinoSummary => {
    // Comes before any figure is gathered, so a refused user gets no summary at all.
    checkAge(user)
    return {
      balance: balanceOf(app, user.id) / MILLION,
      turnover_month: turnoverOf(app, user.id) / MILLION,
      feed: lastBets(app),
      bonus: bonusStateFor(app, user.id),
      bank: { paused: houseOf(app).paused },
      limits: { public_feed: playerOf(app, user.id).public_feed === true },
      referral: referralFor(app, user, origin),
      consent: consentOf(app, user.id),
      stats: statsOf(app, user.id),
    }
  })

  http.get(
    "/api/casino/provider",
    ({ origin }): CasinoCatalog => ({
      configured: true,
      games: gamesFor(origin),
      jackpot_vlm: houseOf(app).jackpot / MILLION,
    }),
  )

  http.open.get("/api/casino-public/lobby", ({ origin }): CasinoLobby => {
    // Each prize's part of the fund is rounded by itself, so the split need not add up to 100:
    // three equal prizes would give 33, 33 and 33.
    const fund = RATING.prizes.reduce((sum, prize) => sum + prize, 0)
    return {
      games: gamesFor(origin),
      jackpot_vlm: houseOf(app).jackpot / MILLION,
      weekly_prize_vlm: fund,
      prize_split: RATING.prizes.map((prize) => Math.round((prize / fund) * 100)),
      rating: RATING,
      ref_pct: RULES.casino.ref_pct,
      offers: { welcome: WELCOME, deposit: DEPOSIT },
    }
  })

  http.get("/api/casino/history", ({ user }): CasinoHistoryReply => ({ bets: betsOf(app, user.id) }))
}
