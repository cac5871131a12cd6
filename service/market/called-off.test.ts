/*
 * Sends the same creating request twice under one key and looks at the second reply: `repeated`
 * has to be true, and `ended` true only where the first purchase is wholly undone. Between the two
 * requests each row runs its own step, such as finishing a deal, refunding it or deleting a bot.
 * The rows share one running app, so each gets a person of its own.
 */
import { afterAll, expect, test } from "vitest"
import type { CampaignReply } from "../../contract/ads.ts"
import type { Repeated } from "../../contract/common.ts"
import type { DealReply } from "../../contract/deals.ts"
import type { BotCreatedReply } from "../../contract/own-bots.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { adStore } from "./ads-records.ts"

const { app, person, close } = await openTestApp()
afterAll(close)
const team = person("team", { staff: true })
const seller = person("seller")

const AD = { title: "Ромашка", text: "Цветы с доставкой", url: "@seller", places: ["board"], speed: 1, budget: 5 }
const DEAL = { seller: "seller", amount: 20, title: "Логотип" }
/**
 * The parts add up to the deal's amount, 5 + 15 = 20, so releasing one of them leaves the other
 * for the refund.
 */
const STAGED = { ...DEAL, milestones: [5, 15].map((amount) => ({ title: "", amount })) }

const decide = async (buyer: Person, { deal }: DealReply) => {
  await buyer.call("POST", `/api/deals/${deal.id}/dispute`, { note: "Не то" })
  await team.call("POST", `/api/deals/${deal.id}/resolve`, { action: "refund" })
}
const finish = async (buyer: Person, { deal }: DealReply) => {
  // One after another, in this order; the buyer releases the money only after both.
  for (const action of ["accept", "delivered"]) await seller.call("POST", `/api/vlm/escrow/${deal.id}/${action}`)
  await buyer.call("POST", `/api/vlm/escrow/${deal.id}/release`)
}
const stop = (buyer: Person, { campaign }: CampaignReply) =>
  buyer.call("POST", `/api/ads/campaigns/${campaign!.id}/stop`)

// Whoever has read "you won't pay twice" presses again: only where all the money is back that may be another payment.
test.each<[name: string, path: string, body: object, since: (who: Person, first: never) => unknown, isOver: boolean]>([
  ["a deal that goes on", "/api/deals", DEAL, () => {}, false],
  ["a deal that was finished", "/api/deals", DEAL, finish, false],
  ["a deal that was paid back", "/api/deals", DEAL, decide, true],
  [
    "a deal that was paid back in part",
    "/api/deals",
    STAGED,
    async (buyer, first: DealReply) => {
      await seller.call("POST", `/api/vlm/escrow/${first.deal.id}/accept`)
      await buyer.call("POST", `/api/deals/${first.deal.id}/milestones/1/release`)
      await decide(buyer, first)
    },
    false,
  ],
  ["an advertisement stopped unseen", "/api/ads/campaigns", AD, stop, true],
  [
    "an advertisement stopped after somebody has seen it",
    "/api/ads/campaigns",
    AD,
    (buyer, first: CampaignReply) => {
      // Changes the stored record in place of a real showing: what is held drops by 1000, so
      // stopping can't give back the whole budget and `ended` has to stay false.
      const campaign = adStore(app).campaigns.get(first.campaign!.id)!
      campaign.held = { sum: campaign.held.sum - 1000, cashable: 0 }
      return stop(buyer, first)
    },
    false,
  ],
  [
    "a bot that was deleted",
    "/api/bots",
    { name: "Бот", username: "off_bot" },
    (owner, { bot }: BotCreatedReply) => owner.call("DELETE", `/api/bots/${bot.id}`),
    true,
  ],
])("%s", async (_, path, body, since, isOver) => {
  const who = person(`p_${app.state.nextId("t")}`)
  const ask = () => who.call<Repeated>("POST", path, body, "key")
  // The rows take different types of reply; `never` fits each of them.
  await since(who, (await ask()) as never)
  // A reply may leave `ended` out, which counts as false.
  const { repeated, ended = false } = await ask()
  expect([repeated, ended]).toEqual([true, isOver])
})
