import { afterAll, expect, test } from "vitest"
import type { ChatReply } from "../../contract/chat.ts"
import type { GiftCatalog, GiftReply } from "../../contract/gifts.ts"
import type { GiveawayReply } from "../../contract/giveaway.ts"
import type { PremiumStatus } from "../../contract/premium.ts"
import type { HistoryReply, PayoutsReply, TransferReply, WalletRecord } from "../../contract/wallet.ts"
import { newPerson } from "../../tests/harness/people.ts"
import { openService, openTestApp, type Person } from "../../tests/harness/service.ts"
import { setBlock } from "../people/blocks.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const ADDRESS = "UQAREREREREREREREREREREREREREREREREREREREREREbvW"
const newcomer = (name = "p") => person(`${name}_${app.state.nextId("t")}`)

const walletOf = (who: Person) => who.call<WalletRecord>("GET", "/api/vlm/wallet")
const historyOf = async (who: Person) => (await who.call<HistoryReply>("GET", "/api/vlm/history")).items
const send = (from: Person, to: Person, amount: unknown, more = {}) =>
  from.call<TransferReply>("POST", "/api/vlm/transfer", { to: to.user.username, asset: "VLM", amount, ...more })
const payOut = (who: Person, amount: unknown, address = ADDRESS) =>
  who.call<PayoutsReply>("POST", "/api/vlm/payouts", { amount, address })
const give = (from: Person, to: Person, more: object) =>
  from.call<GiftReply>("POST", "/api/gifts/send", { to_id: to.id, catalog_id: 1, anonymous: false, ...more })
const directChat = async (from: Person, to: Person) =>
  (await from.call("POST", "/api/chats/direct", { user_id: to.id, keys: from.keyFor(from, to) })).chat
/** What the person has, which their history has to explain. */
async function balanceOf(who: Person): Promise<number> {
  const moved = (await historyOf(who)).filter(({ status }) => status !== "failed" && status !== "cancelled")
  const sum = moved.reduce((total, { direction, amount }) => total + (direction === "in" ? amount : -amount), 0)
  const { balances } = await walletOf(who)
  expect(sum).toBeCloseTo(balances.VLM!, 9)
  return balances.VLM!
}

test("a transfer arrives at once, with its words", async () => {
  const [anna, boris] = [newcomer(), newcomer()]
  await send(anna, boris, 0.1, { note: " за кофе " })
  await send(anna, boris, 0.2)
  expect([await balanceOf(anna), await balanceOf(boris)]).toEqual([99.7, 100.3])
  const [, tx] = await historyOf(boris)
  expect(tx).toMatchObject({ type: "transfer", direction: "in", note: "за кофе", counterparty: { id: anna.id } })
  // Only what came as USDT leaves as USDT.
  expect((await walletOf(boris)).payout.withdrawable).toBe(100)
})

test("what can't be sent moves nothing", async () => {
  const [anna, boris, vera] = [newcomer(), newcomer(), newcomer()]
  setBlock(app, vera.id, anna.id, true)
  const bot = person(`bot_${app.state.nextId("t")}`, { is_bot: true })
  const cases: [who: Person, amount: unknown, refusal: object][] = [
    [boris, 0, { status: 400 }],
    [boris, -5, { status: 400 }],
    [boris, "5", { status: 400 }],
    [boris, 1e-7, { status: 400 }],
    [anna, 5, { status: 400 }],
    [vera, 5, { status: 403 }],
    [bot, 5, { status: 404 }],
  ]
  for (const [who, amount, refusal] of cases) await expect(send(anna, who, amount)).rejects.toMatchObject(refusal)
  await send(anna, boris, 99.5)
  await expect(send(anna, boris, 2)).rejects.toMatchObject({ code: "NEED_VLM", need: 1.5, amount: 2 })
  await expect(give(anna, vera, {})).rejects.toMatchObject({ status: 403 })
  expect([await balanceOf(anna), await balanceOf(boris), await balanceOf(vera)]).toEqual([0.5, 199.5, 100])
})

test("a reviewed transfer arrives later, or comes back when there is nobody any more", async () => {
  const [anna, boris, vera] = [newcomer(), newcomer(), newcomer()]
  expect(await send(anna, boris, 77)).toMatchObject({ review: true })
  expect([await balanceOf(anna), await balanceOf(boris)]).toEqual([23, 100])
  expect((await historyOf(anna))[0]).toMatchObject({ status: "review" })
  app.clock.advance(10_000)
  expect(await balanceOf(boris)).toBe(177)
  const [sent] = await historyOf(anna)
  expect(sent!.status).toBeUndefined()
  expect((await historyOf(boris))[0]!.created_at).toBe(sent!.created_at)

  await send(vera, anna, 77)
  app.accounts.removeUser(app.accounts.users.get(anna.id)!)
  app.clock.advance(10_000)
  expect(await balanceOf(vera)).toBe(100)
  expect((await walletOf(vera)).payout.withdrawable).toBe(100)
})

test("USDT leave after a while; what the network refuses is back as it was", async () => {
  const [anna, boris] = [newcomer(), newcomer()]
  await send(boris, anna, 50)
  await expect(payOut(anna, 9.99)).rejects.toMatchObject({ status: 400 })
  await expect(payOut(anna, 20, `${ADDRESS.slice(0, -1)}X`)).rejects.toMatchObject({ status: 400 })
  await expect(payOut(anna, 100.5)).rejects.toThrow()
  expect(await payOut(anna, 13)).toMatchObject({ items: [{ receive: 12.5, status: "waiting" }], withdrawable: 87 })
  await payOut(anna, 20)
  expect(await balanceOf(anna)).toBe(117)
  app.clock.advance(5000)
  expect(await anna.call<PayoutsReply>("GET", "/api/vlm/payouts")).toMatchObject({
    items: [
      { status: "sent", tx_url: expect.any(String) },
      { status: "failed", reason: expect.any(String) },
    ],
    withdrawable: 80,
  })
  expect(await balanceOf(anna)).toBe(130)
  const { chats } = await anna.call<{ chats: ChatReply["chat"][] }>("GET", "/api/chats")
  expect(chats[0]!.last_message!.content).toContain(ADDRESS)
})

test("Premium is paid once for its whole term, and goes on from its end", async () => {
  const anna = newcomer()
  const buy = (months: number) => anna.call<PremiumStatus>("POST", "/api/vlm/premium", { months })
  await expect(buy(2)).rejects.toMatchObject({ status: 400 })
  const first = await buy(3)
  const next = await buy(12)
  const days = (Date.parse(next.until!) - Date.parse(first.until!)) / 86_400_000
  expect([days >= 365 && days <= 366, await balanceOf(anna)]).toEqual([true, 38.63])
})

test("a gift comes with what is in it; limited ones are numbered and end", async () => {
  const [anna, boris] = [newcomer(), newcomer()]
  const chat = await directChat(anna, boris)
  await give(anna, boris, { chat_id: chat.id, catalog_id: 2, attach_vlm: 1.5, message: "С днём рождения!" })
  expect([await balanceOf(anna), await balanceOf(boris)]).toEqual([96, 101.5])
  expect((await boris.history(chat)).at(-1)!.meta.gift).toMatchObject({
    from: { id: anna.id },
    title: "Мишка",
    attached_vlm: 1.5,
    message: "С днём рождения!",
  })

  // The chat of the two would tell who it is from.
  await give(anna, boris, { chat_id: chat.id, anonymous: true, attach_vlm: 1 })
  expect(await boris.history(chat)).toHaveLength(1)
  const { chats } = await boris.call<{ chats: ChatReply["chat"][] }>("GET", "/api/chats")
  const notice = chats.find(({ service }) => service === "support")!
  expect((await boris.history(notice)).at(-1)!.meta.gift).toMatchObject({ from: null, title: "Роза" })
  expect((await historyOf(boris))[0]!.counterparty).toBeNull()

  const unicorn = () => give(anna, boris, { catalog_id: 8 }).then(({ gift }) => gift.edition_no)
  expect([await unicorn(), await unicorn(), await unicorn()]).toEqual([1, 2, 3])
  await expect(unicorn()).rejects.toMatchObject({ code: "SOLD_OUT" })
  const { catalog } = await anna.call<GiftCatalog>("GET", "/api/gifts/catalog")
  expect(catalog.at(-1)).toMatchObject({ kind: "limited", left: 0, supply: 3 })
  const foreign = await directChat(anna, newcomer())
  await expect(give(anna, boris, { chat_id: foreign.id })).rejects.toMatchObject({ status: 400 })
  expect(await balanceOf(anna)).toBe(58)
})

test.each(["random", "equal"] as const)("a giveaway (%s) is shared to the last coin, or comes back", async (mode) => {
  const [anna, boris, vera, gleb] = [newcomer(), newcomer(), newcomer(), newcomer()]
  const members = [boris, vera]
  const { chat } = await anna.call("POST", "/api/chats/group", {
    name: "Дача",
    member_ids: members.map(({ id }) => id),
    keys: anna.keyFor(anna, ...members),
  })
  const start = async (total: number, count: number) => {
    const path = "/api/vlm/giveaways"
    const { giveaway } = await anna.call<GiveawayReply>("POST", path, { chat_id: chat.id, total, count, mode })
    return (who: Person) => who.call<GiveawayReply>("POST", `${path}/${giveaway.id}/claim`)
  }
  await expect(start(1, 200)).rejects.toMatchObject({ status: 400 })
  const claim = await start(10, 2)
  await expect(claim(anna)).rejects.toMatchObject({ status: 403 })
  await expect(claim(gleb)).rejects.toMatchObject({ status: 404 })
  const first = await claim(boris)
  expect(await claim(boris)).toEqual(first)
  expect(await claim(vera)).toMatchObject({ giveaway: { status: "done", claimed: 2 } })
  const shares = [(await balanceOf(boris)) - 100, (await balanceOf(vera)) - 100]
  expect(shares[0]! + shares[1]!).toBeCloseTo(10, 9)
  expect(Math.min(...shares)).toBeGreaterThanOrEqual(mode === "equal" ? 5 : 0.01)

  const late = await start(20, 4)
  await late(boris)
  app.clock.advance(25 * 3600_000)
  await expect(late(vera)).rejects.toMatchObject({ status: 410 })
  expect((await balanceOf(anna)) + (await balanceOf(boris)) + (await balanceOf(vera))).toBeCloseTo(300, 9)
  expect((await walletOf(anna)).payout.withdrawable).toBeLessThan(90.01)
})

test("a large sum asks for the password, and a lost answer is no second payment", async () => {
  const service = await openService()
  const [anna, boris] = [await newPerson(service.origin), await newPerson(service.origin)]
  const call = async <T>(path: string, body?: object, key = "") => {
    const headers = { Authorization: `Bearer ${anna.tokens.access_token}`, "Content-Type": "application/json" }
    const request = { method: body ? "POST" : "GET", headers: { ...headers, "Idempotency-Key": key } }
    return (await fetch(service.origin + path, { ...request, body: JSON.stringify(body) })).json() as Promise<T>
  }
  const transfer = { to: boris.user.username, asset: "VLM", amount: 10 }
  await service.tell("lose-next", { method: "POST", path: "/api/vlm/transfer" })
  await expect(call("/api/vlm/transfer", transfer, "one")).rejects.toThrow()
  expect(await call("/api/vlm/transfer", transfer, "one")).toMatchObject({ tx: { id: expect.any(Number) } })
  expect(await call("/api/vlm/transfer", { ...transfer, amount: 99 }, "one")).toMatchObject({ code: "OTHER_REQUEST" })
  expect(await call("/api/vlm/wallet")).toMatchObject({ balances: { VLM: 90 } })

  const large = { ...transfer, amount: 101 }
  expect(await call("/api/vlm/transfer", large, "two")).toMatchObject({ code: "PASSWORD_REQUIRED" })
  const allowed = { ...large, auth_key: anna.authKey }
  expect(await call("/api/vlm/transfer", allowed, "two-confirmed")).toMatchObject({ code: "NEED_VLM", need: 11 })
  await service.close()
})
