/*
 * Plays the casino through its routes against one test app. State and clock are shared, so time
 * moved or an edition changed by one test stays that way for those after it; newcomers of their
 * own, who begin with 100, keep the sums of the tests apart. openGame launches a session and
 * returns the calls a game's page would make: spin takes the stake, settle pays the win. The exact
 * figures expected rest on the test app giving the same results on each run, so an added or
 * dropped round can shift them.
 */
import { afterAll, expect, test } from "vitest"
import type {
  CasinoBonusState,
  CasinoHistoryReply,
  CasinoSummary,
  ConsentState,
  GameSession,
  Leaderboard,
  WheelSpinReply,
} from "../../contract/casino.ts"
import type { HistoryReply, PayoutsReply } from "../../contract/wallet.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"
import { give, MILLION } from "../people/balances.ts"
import { changeHouse, houseOf } from "./players.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const summaryOf = (who: Person) => who.call<CasinoSummary>("GET", "/api/casino")
const bonusOf = (who: Person) => who.call<CasinoBonusState>("GET", "/api/casino/bonus")
/**
 * Reads the edition at the time of the call, so it still works after a test has changed it.
 */
const accept = (who: Person) => who.call("POST", "/api/legal/consent", { edition: houseOf(app).edition })
/**
 * Writes the login straight into the state, without registering, which lets a test set ref. The
 * consent is needed before any casino call that asks for the rules.
 */
async function newcomer({ ref }: { ref?: string } = {}) {
  const who = person(`c_${app.state.nextId("t")}`)
  app.accounts.logins.put({ id: who.id, login: who.user.username, salt: "", ref } as never)
  await accept(who)
  return who
}
/** What the person has, which their history has to explain. */
async function balanceOf(who: Person): Promise<number> {
  // Each use also checks the books: incoming less outgoing entries must equal the balance, so a
  // payment without a history entry fails here. The comparison is close, not exact, because the
  // amounts are fractions in floating point.
  const { balance } = await summaryOf(who)
  const { items } = await who.call<HistoryReply>("GET", "/api/vlm/history")
  const moved = items.map(({ direction, amount }) => (direction === "in" ? amount : -amount))
  expect(moved.reduce((sum, change) => sum + change, 0)).toBeCloseTo(balance, 9)
  return balance
}

interface Table {
  balance: number
  spins: number
  round?: { id: number; payout: number }
}

/** Only what the game's own page has. */
async function openGame(who: Person, game_id: string, mode = "real") {
  const { session_id, launch_url } = await who.call<GameSession>("POST", "/api/casino/provider/launch", {
    game_id,
    mode,
  })
  // The base only lets a relative launch_url be parsed; its host is not used.
  const secret = new URL(launch_url, "http://x").searchParams.get("s")
  const ask = (what: string, body: object) => who.call<Table>("POST", `/api/casino/game/${what}`, { secret, ...body })
  return {
    spin: (stake: number) => ask("spin", { stake }),
    // Settles each round before the next begins. Tests that want a round left open call spin
    // instead.
    async play(stake: number, times = 1) {
      for (let n = 0; n < times; n++) {
        const { round } = await ask("spin", { stake })
        await ask("settle", { round: round!.id })
      }
    },
    settle: (round?: { id: number }) => ask("settle", { round: round?.id }),
    // Closing goes by the session's id and not by the secret, as it is the site that closes and
    // not the game's page.
    close: () => who.call("POST", "/api/casino/provider/close", { session_id }),
    session_id,
  }
}

test("a round is paid once, by whoever comes first: its page, the closing, or the time", async () => {
  const anna = await newcomer()
  const game = await openGame(anna, "emerald-dragon")
  await game.play(10)
  expect(await balanceOf(anna)).toBe(90)
  // The stake of 10 leaves at the spin, 90 to 80, while the win waits for the round to be settled.
  const { round, balance } = await game.spin(10)
  expect([balance, await balanceOf(anna)]).toEqual([80, 80])
  // Two settlements and two closings race for one round, and then its time runs out as well. The
  // payout of 20 may come once: 80 + 20 = 100.
  await Promise.all([game.settle(round), game.settle(round), game.close(), game.close()])
  app.clock.advance(20_000)
  expect(await balanceOf(anna)).toBe(100)
  await expect(game.spin(10)).rejects.toMatchObject({ status: 404 })

  // The tab died.
  const other = await openGame(anna, "dice")
  await other.play(1)
  // Left unsettled, so that only the passing of time can pay it.
  await other.spin(1)
  app.clock.advance(10_000)
  // The first round lost 1 and the second paid 2 for 1, which brings the balance back to 100.
  expect(await balanceOf(anna)).toBe(100)
  const { bets } = await anna.call<CasinoHistoryReply>("GET", "/api/casino/history")
  // Newest first. All four rounds are there once, the one settled by time included.
  expect(bets.map(({ game, multiplier, payout }) => [game, multiplier, payout])).toEqual([
    ["rgs:dice", 2, 2],
    ["rgs:dice", 0, 0],
    ["rgs:emerald-dragon", 2, 20],
    ["rgs:emerald-dragon", 0, 0],
  ])
  // Turnover is the stakes, 10 + 10 + 1 + 1 = 22. Won is the payouts, 20 + 2, which happens to be
  // the same.
  expect(await summaryOf(anna)).toMatchObject({ turnover_month: 22, stats: { rounds: 4, won: 22, biggest_win: 20 } })
})

test("of a win only the profit can be withdrawn", async () => {
  const boris = await newcomer()
  give(app, boris.id, { sum: 50 * MILLION, type: "p2p_release" })
  const game = await openGame(boris, "dice")
  await game.play(10, 2)
  // The 40 that have to stay equal the 50 given, less 20 staked, plus the 10 that came back.
  const { withdrawable } = await boris.call<PayoutsReply>("GET", "/api/vlm/payouts")
  // 20 staked, 10 of them back as they were, with 10 of profit.
  expect([await balanceOf(boris), withdrawable]).toEqual([150, 110])
})

test("nobody plays without the age, the rules, the money, or in another's name", async () => {
  const anna = person("underage")
  await expect(summaryOf(anna)).rejects.toMatchObject({ code: "ADULT_CONFIRM" })
  const boris = await newcomer()
  const launch = { game_id: "dice", mode: "real" }
  const game = await openGame(boris, "dice")
  // With 100 on the balance, a stake of 100.5 is short by 0.5, and the refusal says so.
  await expect(game.spin(100.5)).rejects.toMatchObject({ code: "NEED_VLM", need: 0.5 })
  // 0.05 is under the minimum of dice, 0.1. These are refused as bad stakes, not for want of
  // money.
  for (const stake of [0, -1, 0.05, 1001]) await expect(game.spin(stake)).rejects.toMatchObject({ status: 400 })
  const vera = await newcomer()
  // Closing another's session raises no error but must do nothing: the game still takes a round on
  // the next line.
  await vera.call("POST", "/api/casino/provider/close", { session_id: game.session_id })
  await game.play(1)

  // The new edition stays for all the tests below; their newcomers accept whichever is current.
  changeHouse(app, { edition: "2026-04" })
  await expect(boris.call("POST", "/api/casino/provider/launch", launch)).rejects.toMatchObject({
    code: "CONSENT_REQUIRED",
  })
  // Agreeing to the former edition does not count, and the reply below still names it as the last
  // one accepted.
  const old = boris.call("POST", "/api/legal/consent", { edition: "2026-03" })
  await expect(old).rejects.toMatchObject({ code: "CONSENT_STALE" })
  expect(await boris.call<ConsentState>("GET", "/api/legal/consent")).toEqual({
    needed: true,
    edition: "2026-04",
    accepted_edition: "2026-03",
  })
  await accept(boris)
  await openGame(boris, "dice")
})

test("welcome spins stay in one slot; what they win comes after stakes of one's own", async () => {
  const anna = await newcomer()
  await anna.call("POST", "/api/casino/welcome/claim")
  await expect(anna.call("POST", "/api/casino/welcome/claim")).rejects.toMatchObject({ status: 409 })
  const game = await openGame(anna, "fruit-party", "bonus")
  // A free spin has a fixed value of 0.2, so a stake of 1 is refused.
  await expect(game.spin(1)).rejects.toMatchObject({ status: 400 })
  await game.play(0.2, 9)
  // The first spin has tied the rest to fruit-party, so another slot cannot be opened with them.
  await expect(openGame(anna, "candy-sky", "bonus")).rejects.toMatchObject({ status: 400 })
  // Left in mid-round.
  await game.spin(0.2)
  // No spins are left, yet the bonus stays current while its last round is open: it is judged when
  // that round is settled.
  expect((await bonusOf(anna)).bonus).toMatchObject({ spins_left: 0, game_id: "fruit-party", balance: 1.4 })
  await game.close()
  // The closing settles the round and brings the winnings to 2. They are put aside with a need of
  // 2 × 5 = 10, and the person's own 100 is untouched.
  expect(await bonusOf(anna)).toMatchObject({ bonus: null, aside: { won: 2, done: 0, need: 10 } })
  expect(await balanceOf(anna)).toBe(100)

  const table = await openGame(anna, "dice")
  await table.play(5)
  const slot = await openGame(anna, "candy-sky")
  await slot.play(2, 4)
  // Four slot rounds of 2 make 8; the 5 staked on dice does not count, as it is a table.
  expect((await bonusOf(anna)).aside).toMatchObject({ done: 8 })
  await slot.play(2)
  // The fifth round reaches 10, and the 2 move to the main balance at once, without the wait that
  // a "ready" bonus has.
  expect(await bonusOf(anna)).toMatchObject({ aside: null, history: [{ converted: 2, status: "done", spins: 10 }] })
  expect(await balanceOf(anna)).toBe(97)
})

test("the bonus to a deposit is given once, staked for in slots, and burns when money leaves", async () => {
  const [anna, boris] = [await newcomer(), await newcomer()]
  for (const who of [anna, boris]) {
    await who.call("POST", "/api/casino/deposit-bonus", { on: true })
    // 9 is under the minimum and is passed over, the first 20 earns the bonus, and the second
    // finds the request used up.
    for (const sum of [9, 20, 20]) give(app, who.id, { sum: sum * MILLION, type: "deposit" })
    expect((await bonusOf(who)).bonus).toMatchObject({ source: "deposit", balance: 20, wager_need: 100, cap: 20 })
  }
  // Even 1 coin sent away burns the whole bonus.
  await anna.call("POST", "/api/vlm/transfer", { to: boris.user.username, asset: "VLM", amount: 1 })
  expect(await bonusOf(anna)).toMatchObject({ bonus: null, history: [{ status: "lost" }] })

  await expect(openGame(boris, "dice", "bonus")).rejects.toMatchObject({ status: 400 })
  const game = await openGame(boris, "golden-tiger", "bonus")
  // Refused though 20 is on the bonus and the game's minimum is 1: bonus stakes have an upper
  // limit of their own.
  await expect(game.spin(6)).rejects.toMatchObject({ status: 400 })
  // 4 × 25 = 100, just the wager_need.
  await game.play(4, 25)
  // This bonus asks for no stakes of one's own, so it skips "own" and the transfer is set at once.
  expect((await bonusOf(boris)).bonus).toMatchObject({ status: "ready", waits: "box" })
  const before = await balanceOf(boris)
  app.clock.advance(5000)
  // A second wait shows that the transfer is not repeated.
  app.clock.advance(5000)
  expect((await balanceOf(boris)) - before).toBe(20)
  expect(await bonusOf(boris)).toMatchObject({ bonus: null, history: [{ status: "done", converted: 20 }] })
})

test("a promo code opens the wheel in place of the spins, once; its prize wants stakes of one's own too", async () => {
  // Anna has the code from her registration, Boris enters it by hand; both must end up with the
  // same rights.
  const [anna, boris] = [await newcomer({ ref: "spring24" }), await newcomer()]
  await boris.call("POST", "/api/casino/promo", { code: "spring24" })
  for (const who of [anna, boris]) {
    expect(await bonusOf(who)).toMatchObject({ welcome: { can: false, wheel: true }, wheel: { can: true } })
    const { sector, prize } = await who.call<WheelSpinReply>("POST", "/api/casino/wheel/spin")
    const { wheel, bonus } = await bonusOf(who)
    expect(wheel!.drum![sector]).toEqual(prize)
    // The sector depends on the person's id, so the test has to work for either kind of prize.
    expect(bonus).toMatchObject(prize.kind === "cash" ? { balance: prize.amount } : { spins_left: prize.spins })
    await expect(who.call("POST", "/api/casino/wheel/spin")).rejects.toMatchObject({ status: 409 })
    const game = await openGame(who, "emerald-dragon", "bonus")
    // A cash prize has no spins and plays nothing here. With spins, the need is known only after
    // the last one.
    await game.play(0.2, prize.spins ?? 0)
    const { balance, wager_need } = (await bonusOf(who)).bonus!
    expect(wager_need).toBeCloseTo(balance * 5)
    // Stakes go in pieces of at most 5 and at least the slot's minimum of 0.2. A need of 12 is
    // played as 5, 5 and 2.
    for (let left = wager_need; left > 0; left -= 5) await game.play(Math.max(0.2, Math.min(5, left)))
    // Stakes from the bonus do not count as one's own, so own_done is still 0.
    expect((await bonusOf(who)).bonus).toMatchObject({ status: "ready", waits: "own", own_need: 10, own_done: 0 })
    // Here a table counts, unlike for winnings put aside, and 10 meets the need in one round.
    await (await openGame(who, "dice")).play(10)
    app.clock.advance(5000)
    expect((await bonusOf(who)).history).toMatchObject([{ status: "done" }])
  }
  const vera = await newcomer()
  await (await openGame(vera, "dice")).play(1)
  // 409 and not "no such code" shows that the code is found in capitals too; the round already
  // played is what shuts it out.
  await expect(vera.call("POST", "/api/casino/promo", { code: "SPRING24" })).rejects.toMatchObject({ status: 409 })
})

test("the month's best are paid once when it is over, under the names they allow", async () => {
  const [anna, boris] = [await newcomer(), await newcomer()]
  await boris.call("POST", "/api/casino/feed-consent", { on: true })
  // Anna stakes 20 × 20 = 400 and qualifies, Boris 20 × 5 = 100 and does not.
  await (await openGame(anna, "dice")).play(20, 20)
  await (await openGame(boris, "dice")).play(20, 5)
  const { top } = await boris.call<Leaderboard>("GET", "/api/casino/leaderboard")
  expect(top[0]).toMatchObject({ place: 1, me: false, wagered: 400, qualifies: true })
  expect(top[0]!.user).toBeUndefined()
  expect(top[1]).toMatchObject({ me: true, user: { display_name: boris.user.display_name }, qualifies: false })
  // The feed keeps the last 40 bets, so the 25 of this test are all in it. Nobody has joined to
  // watch, so no invented players bet.
  const namesInFeed = async () => new Set((await summaryOf(anna)).feed!.map(({ user }) => user?.display_name))
  expect(await namesInFeed()).toEqual(new Set([undefined, boris.user.display_name]))
  await boris.call("POST", "/api/casino/feed-consent", { on: false })
  // Taking the consent back also removes the name from bets already made.
  expect(await namesInFeed()).toEqual(new Set([undefined]))
  const before = await Promise.all([anna, boris].map(balanceOf))
  // 31 days pass the end of the month from whatever day it is.
  app.clock.advance(31 * DAY)
  app.clock.advance(1000)
  // The further second gives the payout a chance to repeat, yet Anna gets 500 once and Boris
  // nothing.
  expect(await Promise.all([anna, boris].map(balanceOf))).toEqual([before[0]! + 500, before[1]])
})
