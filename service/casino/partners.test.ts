/*
 * Tests invitations, the partner programme and an agent's branch, mostly through the service's own
 * requests. One app serves all the tests, so accounts and the time on its clock carry over from
 * one to the next. Bets and deposits are put in directly, the clock is moved by hand to reach a
 * payout, and what was paid is read back from the wallet history.
 */
import { afterAll, expect, test } from "vitest"
import type { CasinoSummary } from "../../contract/casino.ts"
import type { P2POverview } from "../../contract/p2p.ts"
import type { AttachReply, Partner, ReferralCabinet } from "../../contract/partners.ts"
import type { HistoryReply } from "../../contract/wallet.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"
import { shareSale } from "../exchange/referral-shares.ts"
import { give, MILLION } from "../people/balances.ts"
import { appoint } from "./partners.ts"
import { branches } from "./partners-friends.ts"
import { houseOf, monthOf } from "./players.ts"
import { countInMonth, playRound } from "./rounds.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

/**
 * Stores the login with its `ref` directly instead of registering. The consent that follows also
 * marks the person as adult, which the age check of the casino summary needs.
 */
async function player(name: string, ref?: string) {
  const who = person(name)
  app.accounts.logins.put({ id: who.id, login: `l_${name}`, salt: "", ref } as never)
  await who.call("POST", "/api/legal/consent", { edition: houseOf(app).edition })
  return who
}
const referralOf = async (who: Person) => (await who.call<CasinoSummary>("GET", "/api/casino")).referral
/**
 * Takes whole units. A win above the stake makes the casino's income negative.
 */
const play = ({ id }: Person, staked: number, won = 0) =>
  countInMonth(app, id, { staked: staked * MILLION, won: won * MILLION })
const attach = (who: Person, ref: string) => who.call<AttachReply>("POST", "/api/ref/attach", { ref })
const makeCode = (who: Person, code: string) => who.call<ReferralCabinet>("POST", "/api/referral/promo", { code })

/**
 * Goes a day at a time, so it stops on the first day of the next month whatever the length of this
 * one.
 */
function toNextMonth() {
  const month = monthOf(app.clock.now())
  while (monthOf(app.clock.now()) === month) app.clock.advance(DAY)
}

/**
 * Friends' rewards and programme payouts share this entry type, so either kind shows up here.
 */
async function paidTo(who: Person): Promise<number[]> {
  const { items } = await who.call<HistoryReply>("GET", "/api/vlm/history")
  return items.filter(({ type }) => type === "casino_referral").map(({ amount }) => amount)
}

test("friends' games move the inviter's figures at once; the 1st pays them, once a minus is covered", async () => {
  const anna = await player("anna")
  app.clock.advance(1)
  await makeCode(anna, "STAVKA")
  // The inviter can be named by username with an @ or by promo code, and letter case doesn't
  // matter.
  const friends = [await player("boris", "@Anna"), await player("vera", "stavka")]
  play(friends[0]!, 100, 20)
  play(friends[1]!, 20)
  // One friend brings 100 - 20 = 80 and the other 20, and 10% of that 100 is 10.
  expect(await referralOf(anna)).toMatchObject({ invited: 2, expected: 10, earned: 0, carry: 0, pct: 10 })
  toNextMonth()
  app.clock.advance(1000)
  expect(await paidTo(anna)).toEqual([10])

  // Income is 10 - 60 = -50, so nothing is expected and the minus is carried over.
  play(friends[0]!, 10, 60)
  expect(await referralOf(anna)).toMatchObject({ expected: 0, earned: 10, carry: -50, last: { ggr: 100, reward: 10 } })
  toNextMonth()
  play(friends[1]!, 80)
  // The 80 covers the 50 first. Its tenth is 8, and 30 of the 80 is left, so 8 * 30 / 80 = 3 is
  // expected.
  expect(await referralOf(anna)).toMatchObject({ expected: 3, carry: 0, last: { reward: 0, carry: -50 } })
  toNextMonth()
  // Newest first; the month that closed with a minus has no entry.
  expect(await paidTo(anna)).toEqual([3, 10])
})

test("a code is one person's, and for ever; an inviter is named once, before the first bet", async () => {
  const [gleb, dasha] = [await player("gleb_1"), await player("dasha")]
  await makeCode(gleb, "TWITCH_1")
  // A code is refused as taken even in another letter case, and also when it equals somebody's
  // username.
  for (const code of ["twitch_1", "SPRING24", "gleb_1", "abc"])
    await expect(makeCode(dasha, code)).rejects.toMatchObject({ status: code === "abc" ? 400 : 409 })
  // Switching a code off keeps its record, so neither a username nor a new code can take the name
  // afterwards.
  const cabinet = await gleb.call<ReferralCabinet>("DELETE", "/api/referral/promo/TWITCH_1")
  expect(cabinet.promo).toMatchObject([{ code: "TWITCH_1", active: false }])
  const rename = (who: Person, username: string) => who.call("PATCH", "/api/me/username", { username })
  await expect(rename(dasha, "twitch_1")).rejects.toMatchObject({ status: 409 })
  for (const again of [makeCode(gleb, "TWITCH_1"), attach(dasha, "TWITCH_1")]) await expect(again).rejects.toThrow()

  await expect(attach(dasha, "dasha")).rejects.toThrow("Себя")
  expect(await attach(dasha, "Gleb_1")).toEqual({ handle: "gleb_1" })
  // Two people can't be each other's inviters.
  await expect(attach(gleb, "dasha")).rejects.toThrow("пригласили вы")
  await expect(attach(dasha, "anna")).rejects.toMatchObject({ status: 409 })
  const late = await player("late")
  // A single bet is enough to rule out naming an inviter, however new the account is.
  playRound(app, { user_id: late.id, session_id: 0, game_id: "dice" }, MILLION, 0)
  await expect(attach(late, "anna")).rejects.toMatchObject({ status: 409 })
})

test("an agency and its blogger share a player's reward as agreed when the player came", async () => {
  const [agency, blogger] = [await player("agency"), await player("blogger")]
  const terms = { model: "cpa", rate_pct: 0, cpa: 30 }
  appoint(app, { programme: { id: agency.id, kind: "agency", ...terms } })
  appoint(app, { programme: { id: blogger.id, kind: "blogger", ...terms, agency_id: agency.id, blogger_cpa: 20 } })
  await makeCode(blogger, "BLOG")
  const fan = await player("fan", "BLOG")
  await player("idle", "BLOG")
  const balanceOf = async (who: Person) => (await who.call<Partner>("GET", "/api/partners/me")).balances.calc
  await referralOf(fan)
  // The programme passes over the first deposit entry, so `ftd` is 1 only if another one stands
  // before this.
  give(app, fan.id, { sum: 20 * MILLION, type: "deposit" })
  playRound(app, { user_id: fan.id, session_id: 0, game_id: "dice" }, 20 * MILLION, 0)
  expect(await blogger.call("GET", "/api/partners/me")).toMatchObject({
    cpa_counts: { hold: 1, pending: 1 },
    funnel: { registrations: 2, ftd: 1, ftd_rate: 50 },
  })
  // Exactly the length of the hold, which is enough for the reward to be credited.
  app.clock.advance(14 * DAY)
  // The blogger gets 20 of the 30, and the agency keeps the other 10.
  expect([await balanceOf(blogger), await balanceOf(agency)]).toEqual([20, 10])

  const change = (cpa: number) => agency.call("POST", `/api/partners/bloggers/${blogger.id}/cpa`, { cpa })
  // A blogger can't be given more than the agency's own 30.
  await expect(change(31)).rejects.toMatchObject({ status: 400 })
  await change(5)
  // The player credited earlier stays split 20 and 10, although the blogger's rate is now 5.
  expect([await balanceOf(blogger), await balanceOf(agency)]).toEqual([20, 10])
  // 31 days are enough to reach the next month's payout. The agency's 10 is exactly the least that
  // is paid out.
  app.clock.advance(31 * DAY)
  expect(await paidTo(blogger)).toEqual([20])
  expect(await paidTo(agency)).toEqual([10])
  expect(await balanceOf(blogger)).toBe(0)
})

test("an agent and the partner who invited a trader share the trader's sales as the agent has set it", async () => {
  const [agent, partner] = [await player("branch_head"), await player("recruiter")]
  appoint(app, { agent: { id: agent.id, pool: 40, p2p_pool: 1 } })
  await agent.call("POST", "/api/referral/partners", { user: "recruiter", casino: 25, p2p: 0.4 })
  const trader = await player("trader", "recruiter")
  const sale = { id: 1, seller_id: trader.id, buyer_id: null, paid_out: 100 * MILLION }
  shareSale(app, sale as Parameters<typeof shareSale>[1])
  const { referral } = await partner.call<P2POverview>("GET", "/api/p2p")
  // 0.4% of a sale of 100 is 0.4, and the 0.6% left of the agent's pool makes the 0.6 below.
  expect(referral).toMatchObject({ pct: 0.4, pending: 0.4 })
  const cabinet = await agent.call<ReferralCabinet>("GET", "/api/referral/me")
  expect(cabinet.agent).toMatchObject({ p2p_from_partners: 0.6 })
})

test("whom the team has made a partner stays one without an agent", async () => {
  const [agent, partner] = [await player("branch_boss"), await player("appointed")]
  appoint(app, { agent: { id: agent.id, pool: 40, p2p_pool: 1 } })
  const add = () => agent.call("POST", "/api/referral/partners", { user: "appointed", casino: 25, p2p: 0.4 })
  await add()
  // Sets the mark of a partner appointed by the team on a branch that the agent has added.
  branches(app).put({ ...branches(app).get(partner.id)!, by_admin: true })
  const { agent: left } = await agent.call<ReferralCabinet>("DELETE", `/api/referral/partners/${partner.id}`)
  // The agent's list is empty, yet the partner still has the 25% and not the common percentage.
  expect([left!.partners, (await referralOf(partner)).pct]).toEqual([[], 25])
  await expect(add()).rejects.toMatchObject({ status: 409 })
})

test("the team sees every kind of player in its cabinets", async () => {
  const team = await player("the_team")
  // Set before the cabinet is opened, as seedTeam does nothing for an account without it.
  app.accounts.users.put({ ...app.accounts.users.get(team.id)!, staff: true })
  const { cpa_counts, balances, bloggers } = await team.call<Partner>("GET", "/api/partners/me")
  // The agency's own credited player brings 30, and two credited players of one blogger leave 10
  // each, which makes 50. The other blogger has none credited yet.
  expect([cpa_counts, balances.calc, bloggers.map(({ players }) => players)]).toEqual([
    { credited: 1, hold: 1, pending: 1, rejected: 0 },
    // What the bloggers' players leave to their agency counts as well.
    50,
    [3, 2],
  ])
})
