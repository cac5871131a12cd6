/*
 * Ranks players by what they have staked of their own money in a month and pays prizes when the
 * month turns. The clock task compares the noted month with the current one and pays for the one
 * that has ended, while the leaderboard shows the running one through the same ranking.
 */
import type { Leaderboard } from "../../contract/casino.ts"
import type { Service } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { coins, give, MILLION } from "../people/balances.ts"
import { publicName } from "./feed.ts"
import { changeHouse, changePlayer, checkAge, houseOf, monthOf } from "./players.ts"
import { monthsIn } from "./rounds.ts"
import { RATING } from "./terms.ts"

/** Of equal turnovers, whoever played first comes first. */
const ranked = (app: Service, month: string) =>
  monthsIn(app)(month)
    .sort((a, b) => b.staked - a.staked)
    .slice(0, RATING.places)

const qualifies = (staked: number) => staked >= RATING.min_turnover * MILLION

function payPrizes(app: Service, month: string) {
  ranked(app, month).forEach(({ user_id, staked }, at) => {
    const sum = (RATING.prizes[at] ?? 0) * MILLION
    // Ten places are ranked but three have prizes, so the fourth gets 0 and is passed over.
    // Invented players have no account: they keep their place, and nobody moves up for the prize.
    if (!sum || !qualifies(staked) || !app.accounts.users.get(user_id)) return
    give(app, user_id, { sum, type: "casino_prize", note: `Рейтинг месяца, ${at + 1} место` }, { cashable: true })
    tellPerson(app, user_id, `${at + 1} место в рейтинге месяца! ${coins(sum)} уже на балансе.`)
  })
}

export function rating(app: Service) {
  const { http, clock } = app

  clock.everySecond(() => {
    const month = monthOf(clock.now())
    const running = houseOf(app).month
    if (running === month) return
    // Noted before paying, so that no later tick pays the same month again.
    changeHouse(app, { month })
    if (running) payPrizes(app, running)
  })

  http.get("/api/casino/leaderboard", ({ user }): Leaderboard => {
    checkAge(user)
    const top = ranked(app, monthOf(clock.now())).map(({ user_id, staked }, at) => ({
      place: at + 1,
      me: user_id === user.id,
      user: publicName(app, user_id),
      wagered: staked / MILLION,
      qualifies: qualifies(staked),
    }))
    return { top, ...RATING }
  })

  http.post("/api/casino/feed-consent", ({ user, body }) => {
    changePlayer(app, user.id, { public_feed: body.on === true })
  })
}
