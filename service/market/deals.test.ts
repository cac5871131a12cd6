import { afterAll, expect, test } from "vitest"
import type { Chat } from "../../contract/chat.ts"
import type { DealReply, DealRequest, DealSecretReply, EscrowDeal, EscrowSummary } from "../../contract/deals.ts"
import type { WalletRecord } from "../../contract/wallet.ts"
import { scannedPdf } from "../../tests/fakes/scan.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { HOUR } from "../base/clock.ts"
import { setBlock } from "../people/blocks.ts"
import { dealsTable } from "./deal-records.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const team = person("team", { staff: true })
const newcomer = () => person(`p_${app.state.nextId("t")}`)

const walletOf = (who: Person) => who.call<WalletRecord>("GET", "/api/vlm/wallet")
const balances = (...people: Person[]) => Promise.all(people.map(async (who) => (await walletOf(who)).balances.VLM!))
const agree = async (buyer: Person, seller: Person, more: Partial<DealRequest> = {}) => {
  const body = { seller: `@${seller.user.username}`, amount: 20, title: "Логотип", ...more }
  return (await buyer.call<DealReply>("POST", "/api/deals", body)).deal
}
const post = async (who: Person, path: string, body?: object): Promise<EscrowDeal> =>
  (await who.call<DealReply>("POST", path, body)).deal
const act = (who: Person, { id }: EscrowDeal, action: string) => post(who, `/api/vlm/escrow/${id}/${action}`)
const tell = (who: Person, { id }: EscrowDeal, path: string, body?: object) =>
  post(who, `/api/deals/${id}/${path}`, body)
const STAGES = { milestones: [4, 6, 10].map((amount) => ({ title: "", amount })) }

test("the money waits, moves once, and each side does only what its turn allows", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  // With the fee that somebody with Premium pays.
  await expect(agree(buyer, seller, { expected_price: 20.5 })).rejects.toMatchObject({ code: "PRICE_CHANGED" })
  const deal = await agree(buyer, seller, { expected_price: 20.6 })
  // The fee is 3 %, at least 0.5.
  expect([deal.status, deal.fee, ...(await balances(buyer, seller))]).toEqual(["funded", 0.6, 79.4, 100])
  for (const [who, action] of [
    [buyer, "accept"],
    [buyer, "release"],
    [seller, "delivered"],
    [seller, "toString"],
  ] as const) {
    await expect(act(who, deal, action)).rejects.toMatchObject({ status: 409 })
  }
  await expect(act(newcomer(), deal, "accept")).rejects.toMatchObject({ status: 404 })
  await expect(act(team, deal, "refund")).rejects.toMatchObject({ status: 404 })
  await act(seller, deal, "accept")
  await expect(act(buyer, deal, "refund")).rejects.toMatchObject({ status: 409 })
  await act(seller, deal, "delivered")
  expect((await act(buyer, deal, "release")).status).toBe("released")
  await expect(act(buyer, deal, "release")).rejects.toMatchObject({ status: 409 })
  expect(await balances(buyer, seller)).toEqual([79.4, 120])
})

test("what comes back are the same coins, with the fee", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  for (const [who, accepted] of [
    [buyer, false],
    [seller, false],
    [seller, true],
  ] as const) {
    const deal = await agree(buyer, seller)
    if (accepted) await act(seller, deal, "accept")
    expect((await act(who, deal, "refund")).status).toBe("refunded")
  }
  const { balances: after, payout } = await walletOf(buyer)
  expect([after.VLM, payout.withdrawable]).toEqual([100, 100])
})

test("stages are paid one by one, and a dispute decides on the rest", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  const deal = await agree(buyer, seller, STAGES)
  expect(deal.milestones!.map(({ title, amount }) => [title, amount])).toEqual([
    ["Этап 1", 4],
    ["Этап 2", 6],
    ["Этап 3", 10],
  ])
  await tell(seller, deal, "milestones/1/delivered")
  expect(await tell(buyer, deal, "milestones/1/release")).toMatchObject({ status: "accepted", released_amount: 4 })
  await expect(tell(buyer, deal, "milestones/1/release")).rejects.toMatchObject({ status: 409 })
  await expect(act(seller, deal, "refund")).rejects.toMatchObject({ status: 409 })

  await tell(buyer, deal, "dispute", { note: "Пропал" })
  await expect(tell(team, deal, "resolve", { action: "split", seller_pct: 50 })).rejects.toMatchObject({ status: 409 })
  const done = await tell(team, deal, "resolve", { action: "refund", note: "Сроки вышли" })
  expect(done).toMatchObject({ status: "refunded", role: "arbiter", resolution_note: "Сроки вышли" })
  // Of the fee of 0.6 stays what belongs to the paid stage.
  expect(await balances(buyer, seller)).toEqual([95.88, 104])
  expect(done.reputation).toMatchObject({ seller: { disputes_lost: 1 }, buyer: { disputes_lost: 0 } })

  const next = await agree(buyer, seller, STAGES)
  for (const stage of [2, 3, 1]) await tell(buyer, next, `milestones/${stage}/release`)
  expect(await balances(buyer, seller)).toEqual([75.28, 124])
})

test("whoever lets the time run out has decided", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  const [late, done, staged, key] = [
    await agree(buyer, seller),
    await agree(buyer, seller),
    await agree(buyer, seller, STAGES),
    await agree(buyer, seller, { amount: 10 }),
  ]
  const view = ({ id }: EscrowDeal) => buyer.call<DealReply>("GET", `/api/deals/${id}`).then((reply) => reply.deal)
  await act(seller, done, "accept")
  await act(seller, done, "delivered")
  await tell(seller, staged, "milestones/2/delivered")
  await tell(seller, key, "secret", { secret: "AAAA-BBBB" })
  app.clock.advance(49 * HOUR)
  expect((await view(late)).status).toBe("expired")
  // Opened late, the goods still have their full time to be looked at.
  expect(await buyer.call<DealSecretReply>("GET", `/api/deals/${key.id}/secret`)).toEqual({ secret: "AAAA-BBBB" })
  app.clock.advance(23.5 * HOUR)
  expect((await view(done)).status).toBe("released")
  expect(await view(staged)).toMatchObject({ status: "accepted", released_amount: 6 })
  expect((await view(key)).status).toBe("delivered")
  app.clock.advance(HOUR)
  expect((await view(key)).status).toBe("released")
  expect(await balances(seller)).toEqual([136])
})

test("the team reads and decides only what is disputed between others", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  const deal = await agree(buyer, seller)
  await tell(seller, deal, "secret", { secret: "пароль" })
  expect(JSON.stringify(dealsTable(app).get(deal.id))).not.toContain("пароль")
  const form = new FormData()
  form.set("file", new File([scannedPdf(1)], "чек.pdf"))
  const [message] = (await buyer.call<DealReply>("POST", `/api/deals/${deal.id}/messages`, form)).deal.messages
  expect(message).toMatchObject({ role: "buyer", file: { name: "чек.pdf", mime: "application/pdf" } })
  const paths = [`/api/deals/${deal.id}/secret`, `/api/deals/${deal.id}/files/${message!.id}`]
  const reads = async () => Promise.all(paths.map(async (path) => (await team.request("GET", path)).status))
  const listed = async () => (await team.call<EscrowSummary>("GET", "/api/vlm/escrow")).deals.map(({ id }) => id)

  expect([await reads(), await listed()]).toEqual([[404, 404], []])
  await tell(seller, deal, "dispute")
  expect([await reads(), await listed()]).toEqual([[200, 200], [deal.id]])
  await expect(tell(buyer, deal, "resolve", { action: "refund" })).rejects.toMatchObject({ status: 403 })
  await expect(tell(team, deal, "resolve", { action: "split", seller_pct: 101 })).rejects.toMatchObject({ status: 400 })
  expect((await tell(team, deal, "resolve", { action: "split", seller_pct: 25 })).has_secret).toBe(false)
  expect([await reads(), await listed()]).toEqual([[409, 404], []])
  expect(await balances(buyer, seller)).toEqual([94.85, 105])

  const own = await agree(team, seller)
  await tell(team, own, "dispute")
  await expect(tell(team, own, "resolve", { action: "refund" })).rejects.toMatchObject({ status: 403 })
})

test("who has got the money back doesn't get the goods as well", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  for (const isOpened of [true, false]) {
    const deal = await agree(buyer, seller)
    await tell(seller, deal, "secret", { secret: "пароль" })
    const read = async () => (await buyer.request("GET", `/api/deals/${deal.id}/secret`)).status
    if (isOpened) await read()
    await tell(buyer, deal, "dispute")
    await tell(team, deal, "resolve", { action: "refund" })
    expect(await read()).toBe(isOpened ? 200 : 409)
  }
})

test("no deal with somebody who is blocked, with nothing, or with stages that don't add up", async () => {
  const [buyer, seller, foe] = [newcomer(), newcomer(), newcomer()]
  setBlock(app, foe.id, buyer.id, true)
  const cases: [who: Person, more: object, status: number][] = [
    [foe, {}, 403],
    [buyer, {}, 400],
    [seller, { amount: 0.99 }, 400],
    [seller, { amount: 99.9 }, 402],
    [seller, { title: " " }, 400],
    [seller, { ...STAGES, amount: 19 }, 400],
  ]
  for (const [who, more, status] of cases) await expect(agree(buyer, who, more)).rejects.toMatchObject({ status })
  expect(await balances(buyer)).toEqual([100])
})

test("a card stands in the chat of the two, and nowhere else", async () => {
  const [buyer, seller, friend] = [newcomer(), newcomer(), newcomer()]
  const chatWith = async (who: Person) =>
    (await buyer.call("POST", "/api/chats/direct", { user_id: who.id, keys: buyer.keyFor(buyer, who) })).chat
  const [own, foreign] = [await chatWith(seller), await chatWith(friend)]
  await agree(buyer, seller, { chat_id: foreign.id })
  const { id } = await agree(buyer, seller, { chat_id: own.id })
  const cards = async (chat: { id: number }) => (await buyer.history(chat)).map(({ meta }) => meta.escrow)
  expect([await cards(own), await cards(foreign)]).toEqual([
    [{ id, status: "funded", amount: 20, title: "Логотип" }],
    [],
  ])
})

test("in the service's own chat stand no links of the other side", async () => {
  const [buyer, seller] = [newcomer(), newcomer()]
  const title = "https://evil.example"
  const body = {
    seller: seller.user.username,
    amount: 2,
    title,
    milestones: [1, 1].map((amount) => ({ title, amount })),
  }
  const { deal } = await buyer.call<DealReply>("POST", `${title}/api/deals`, body)
  await tell(buyer, deal, "milestones/1/release")
  await tell(buyer, deal, "dispute", { note: title })
  const { chats } = await seller.call<{ chats: Chat[] }>("GET", "/api/chats")
  const told = JSON.stringify(await seller.history(chats[0]!))
  expect(told).toContain(`/p/escrow/${deal.id}`)
  expect(told).not.toContain("evil")
})
