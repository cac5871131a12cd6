/*
 * Fills the team's account with invented partners and players, so that its cabinets have something
 * to show. seedTeam first creates the programmes, promo codes, bloggers and branch partners, and
 * then invent adds the players who came through them. Registrations, deposits and rounds are dated
 * back from the current time, which puts the players at different stages of the fixed reward.
 */
import { promoCodes } from "../account/invitations.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY, serverTime } from "../base/clock.ts"
import type { Service } from "../base/service.ts"
import { give, MILLION } from "../people/balances.ts"
import { agents, branches } from "./partners-friends.ts"
import { programmes } from "./partners-programme.ts"
import { monthName, monthOf } from "./players.ts"
import { inventRound } from "./rounds.ts"

const BLOGGERS = [
  { username: "lena_streams", display_name: "Лена играет", code: "LENA_TV", cpa: 20, clicks: 46 },
  { username: "maxim_slots", display_name: "Максим про слоты", code: "MAXSLOT_TV", cpa: 15, clicks: 21 },
]
const PARTNERS = [
  { username: "oleg_bets", display_name: "Олег", casino_pct: 25 },
  { username: "nina_wins", display_name: "Нина", casino_pct: 20, by_admin: true },
]

/** Who came how many days ago, and by whom; what they have paid in, staked and won. */
const PLAYERS: [name: string, ref: string, days: number, paid: number, staked: number, won: number][] = [
  ["kostya_v", "TEAM_VM", 25, 50, 180, 120],
  ["rita_m", "TEAM_VM", 6, 30, 40, 55],
  ["gosha77", "TEAM_VM", 2, 0, 0, 0],
  ["alina_k", "LENA_TV", 28, 100, 240, 150],
  ["stepan_b", "LENA_TV", 21, 40, 90, 20],
  ["vika_ok", "LENA_TV", 34, 0, 0, 0],
  ["tima_fox", "MAXSLOT_TV", 10, 25, 60, 85],
  ["yulia_n", "MAXSLOT_TV", 1, 0, 0, 0],
  ["denis_ural", "vellomirk_team", 12, 20, 70, 25],
  ["ira_sun", "oleg_bets", 19, 60, 200, 60],
  ["pasha_d", "oleg_bets", 8, 20, 90, 110],
  ["zhenya_r", "nina_wins", 15, 50, 150, 100],
]

function invent(app: Service, [username, ref, days, paid, staked, won]: (typeof PLAYERS)[number]) {
  const now = app.clock.now()
  const user = { username, display_name: username, created_at: serverTime(now - days * DAY) }
  const { id } = app.accounts.addUser(user)
  // Nobody signs in to it.
  const closed = { login: `invented ${id}`, salt: "", password: { salt: "", hash: "" }, enc_identity_priv: "" }
  app.accounts.logins.put({ id, ref, ...closed })
  // Half a day after the registration. For a player who came 6 days ago this is 5.5 days ago,
  // still within the 14 days of hold, while one who came 25 days ago is past it.
  const at = now - (days - 0.5) * DAY
  if (paid) give(app, id, { sum: paid * MILLION, type: "deposit", at: serverTime(at) }, { cashable: true })
  if (staked) inventRound(app, id, at, { staked: staked * MILLION, won: won * MILLION })
}

/** The team's account can try all of it: it is an agency with two bloggers, and an agent with two partners. */
export function seedTeam(app: Service, team: UserRecord) {
  // The agent record stored further down marks the work as done, so a later call stops here and
  // adds nobody twice.
  if (!team.staff || agents(app).get(team.id)) return
  const now = app.clock.now()
  const addCode = (id: string, owner_id: number) => promoCodes(app).put({ id, owner_id, label: "Для подписчиков" })
  const programme = { model: "cpa", rate_pct: 40, cpa: 30 }
  // No month is longer than 31 days, so this lands in an earlier one whatever the date is.
  const last = monthOf(now - 31 * DAY)
  // The same sum goes into `before` and `paid` and cancels out: the cabinet shows a past payout,
  // while the balance comes from the players alone.
  const paid = 90 * MILLION
  programmes(app).put({
    id: team.id,
    kind: "agency",
    ...programme,
    clicks: 118,
    before: paid,
    paid,
    statements: [{ period: last, month: monthName(last), status_title: "выплачено", amount: paid / MILLION }],
  })
  addCode("TEAM_VM", team.id)
  for (const { username, display_name, code, cpa, clicks } of BLOGGERS) {
    const { id } = app.accounts.addUser({ username, display_name })
    programmes(app).put({ id, kind: "blogger", ...programme, agency_id: team.id, blogger_cpa: cpa, clicks })
    addCode(code, id)
  }
  agents(app).put({ id: team.id, pool: 40, p2p_pool: 1 })
  for (const { username, display_name, ...terms } of PARTNERS) {
    const { id } = app.accounts.addUser({ username, display_name })
    // `terms` carries casino_pct, and by_admin for the partner who has it.
    branches(app).put({ id, agent_id: team.id, p2p_pct: 0.4, ...terms })
  }
  // Comes last, when the codes and partners that the players' refs name already exist.
  for (const player of PLAYERS) invent(app, player)
}
