/*
 * Drives the exchange through its HTTP routes against one running test service and follows deals
 * from offer and purchase to payment, dispute and decision. The service, its clock and its tables
 * are shared by the tests, so each test makes its own people and the clock only moves on. The
 * helpers at the top wrap the calls of sellers, buyers and moderators, and market() sets up the
 * usual start. The expectations then trace the coins between balances, listing and deal; spending
 * and income outside the exchange are played with take and give.
 */
import { afterAll, expect, test } from "vitest"
import type {
  BuyReply,
  ListingForm,
  ListingReply,
  OffersReply,
  OrderMessageReply,
  OrderReply,
  P2PCaseInfo,
  P2PCasesReply,
  P2POverview,
} from "../../contract/p2p.ts"
import type { WalletRecord } from "../../contract/wallet.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY, MINUTE } from "../base/clock.ts"
import { balanceOf, cashableOf, give, MILLION, take } from "../people/balances.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

/**
 * The free balance alone, in coins: what is frozen in a listing or a deal isn't in it, so a seller
 * with 50 of 100 coins on sale shows 50.
 */
const VLM = (user: { id: number }) => balanceOf(app, user.id) / MILLION
const newcomer = (name: string) => person(`${name}${app.state.nextId("t")}`)
const FORM: ListingForm = {
  amount: 50,
  percent_bps: 300,
  min_rub: 500,
  max_rub: 5000,
  terms: "Только со своей карты",
  about: "",
  methods: [{ type: "text", bank: "Сбер", details: "2202 2002", daily_limit_rub: null }],
}
const list = (who: Person, more: Partial<ListingForm> = {}) =>
  who.call<ListingReply>("POST", "/api/p2p/listing", { ...FORM, ...more }).then(({ listing }) => listing)
const overview = (who: Person) => who.call<P2POverview>("GET", "/api/p2p")
const open = (who: Person, id: number) => who.call<OrderReply>("GET", `/api/p2p/orders/${id}`)
const act = (who: Person, id: number, action: string, body = {}) =>
  who.call<OrderReply>("POST", `/api/p2p/orders/${id}/${action}`, body).then(({ order }) => order)
/**
 * Gives undefined when the seller isn't offered to this buyer, which several tests rely on. At the
 * rate used here 834 roubles make 10 coins.
 */
const offersFor = async (who: Person, seller: Person, amount = 834) => {
  const { operators } = await who.call<OffersReply>("GET", `/api/p2p/operators?amount_rub=${amount}`)
  return operators.find(({ user }) => user.id === seller.id)
}
/**
 * Fetches the version right before buying, so a change of terms made earlier in a test doesn't get
 * in the way. Tests about outdated terms post the request themselves.
 */
async function buy(buyer: Person, seller: Person, amount_rub = 834, more = {}) {
  const { version } = (await offersFor(buyer, seller, amount_rub))!
  const body = { operator_id: seller.id, version, amount_rub, terms: true, ...more }
  return (await buyer.call<BuyReply>("POST", "/api/p2p/buy", body)).order.id
}
/** Both have 100 coins; 50 of the seller's are for sale. */
async function market() {
  const [seller, buyer] = [newcomer("seller"), newcomer("buyer")]
  await seller.call("POST", "/api/p2p/ping")
  await list(seller)
  return { seller, buyer }
}

test("coins go from the listing through the deal to the buyer, and none is lost or made on the way", async () => {
  const { seller, buyer } = await market()
  expect(await offersFor(buyer, seller)).toMatchObject({ total_rub: 859.02, percent: 3, new: true })
  const id = await buy(buyer, seller, 834, { payer_name: " Анна С. " })
  expect(await open(buyer, id)).toMatchObject({
    role: "customer",
    order: {
      status: "awaiting_payment",
      amount_usdt: 10,
      frozen: 10,
      pay_total_rub: 859.02,
      requisites: { details: "2202 2002" },
      payer: { name: "Анна С." },
      can: { pay: true, cancel: true },
    },
  })
  // 50 on sale less the 10 of the deal leaves 40. The wallet below counts just these 10 as frozen,
  // not what lies in the listing.
  expect((await overview(seller)).listing).toMatchObject({ sell_left: 40, frozen: 10, balance: 50 })
  expect((await seller.call<WalletRecord>("GET", "/api/vlm/wallet")).frozen).toBe(10)

  await expect(act(seller, id, "paid")).rejects.toMatchObject({ status: 409 })
  await act(buyer, id, "paid")
  await expect(act(buyer, id, "cancel")).rejects.toMatchObject({ status: 409 })
  expect(await act(seller, id, "confirm")).toMatchObject({ status: "completed", payout_amount: 10, frozen: 0 })
  await expect(act(seller, id, "confirm")).rejects.toMatchObject({ status: 409 })
  // With the 40 still in the listing this makes 110 + 50 + 40 = 200, as many as both had at the
  // start.
  expect([VLM(buyer), VLM(seller)]).toEqual([110, 50])
  // Bought for roubles, they don't leave as USDT.
  expect(cashableOf(app, buyer.id)).toBe(100 * MILLION)

  // Saved from a form that was opened before the sale.
  expect(await list(seller, { sell_left: 50, percent_bps: 500 })).toMatchObject({ sell_left: 40, balance: 50 })
  await seller.call("POST", "/api/p2p/listing/close")
  expect(VLM(seller)).toBe(90)
  // A hold remembers how many of its coins are cashable, so those that come back from the listing
  // are as cashable as before.
  expect(cashableOf(app, seller.id)).toBe(90 * MILLION)
})

test("nobody buys on other terms than those that they have read", async () => {
  const { seller, buyer } = await market()
  const { version } = (await offersFor(buyer, seller))!
  const body = { operator_id: seller.id, version, amount_rub: 834, terms: true }
  // More coins are no other terms.
  await list(seller, { amount: 60 })
  await buyer.call("POST", "/api/p2p/buy", body)
  await list(seller, { terms: "Только Т-Банк" })
  await expect(buyer.call("POST", "/api/p2p/buy", body)).rejects.toMatchObject({ code: "OFFER_CHANGED" })
  const id = await buy(buyer, seller)
  // Changed after the purchase: the deal goes on showing the terms and the account that it was
  // made with.
  await list(seller, { terms: "Другие", methods: [{ type: "text", details: "чужой счёт", daily_limit_rub: null }] })
  const { order } = await open(buyer, id)
  expect([order.operator.terms, order.requisites?.details]).toEqual(["Только Т-Банк", "2202 2002"])
})

test("whom the seller has blocked can't reach them through a deal", async () => {
  const { seller, buyer } = await market()
  // Taken before the block, since afterwards there is no offer to read it from. The purchase is
  // then refused for the block and not for want of a version.
  const { version } = (await offersFor(buyer, seller))!
  await seller.call("POST", `/api/users/${buyer.id}/block`)
  expect(await offersFor(buyer, seller)).toBeUndefined()
  const body = { operator_id: seller.id, version, amount_rub: 834, terms: true }
  await expect(buyer.call("POST", "/api/p2p/buy", body)).rejects.toMatchObject({ status: 400 })
})

test("a way to pay is offered until its daily limit is reached", async () => {
  const { seller, buyer } = await market()
  const first = { type: "text" as const, details: "первая", daily_limit_rub: 1000 }
  await list(seller, { methods: [first, { ...first, details: "вторая" }] })
  // Each deal asks for 859.02 roubles, so a limit of 1000 has room for one. The second deal goes
  // to the second way, and then neither can take a third until the cancelled deal gives its share
  // back.
  const ids = [await buy(buyer, seller), await buy(buyer, seller)]
  const used = await Promise.all(ids.map(async (id) => (await open(buyer, id)).order.requisites?.details))
  expect(used).toEqual(["первая", "вторая"])
  expect(await offersFor(buyer, seller)).toBeUndefined()
  await act(buyer, ids[0]!, "cancel")
  expect(await offersFor(buyer, seller)).toBeDefined()
})

test("a buyer who paid too late gets the coins through a dispute, and only coins that are there", async () => {
  const { seller, buyer } = await market()
  const id = await buy(buyer, seller)
  // Past the time to pay: the deal has expired and its 10 coins are in the listing again.
  app.clock.advance(31 * MINUTE)
  await expect(act(buyer, id, "paid")).rejects.toMatchObject({ code: "ORDER_CHANGED" })
  expect((await overview(seller)).listing).toMatchObject({ sell_left: 50, frozen: 0 })

  // Meanwhile the seller has taken everything down and spent it.
  await seller.call("POST", "/api/p2p/listing/close")
  // Closing brought the balance back to 100, and 94 of them go. The dispute can freeze just
  // min(10, 6) = 6, and confirming asks for the other 4.
  take(app, seller.id, { sum: 94 * MILLION, type: "transfer" })
  const disputed = await act(buyer, id, "dispute", { note: "Платил в 12:40" })
  expect(disputed).toMatchObject({ status: "disputed", frozen: 6, dispute: { kind: "late", opened_by: "customer" } })
  await expect(act(seller, id, "confirm")).rejects.toMatchObject({ code: "NEED_VLM", need: 4 })
  expect([VLM(buyer), VLM(seller)]).toEqual([100, 0])
  give(app, seller.id, { sum: 5 * MILLION, type: "transfer" })
  expect(await act(seller, id, "confirm")).toMatchObject({ status: "completed", payout_amount: 10 })
  expect([VLM(buyer), VLM(seller)]).toEqual([110, 1])
})

test("of a late payment a moderator gives the buyer what could be frozen, as the button says", async () => {
  const { seller, buyer } = await market()
  const judge = person(`judge${app.state.nextId("t")}`, { staff: true })
  const id = await buy(buyer, seller)
  app.clock.advance(31 * MINUTE)
  await seller.call("POST", "/api/p2p/listing/close")
  // Leaves 4 coins for the dispute to freeze. The 3 given after it join the hold without a request
  // from anyone once the clock moves, which makes 7.
  take(app, seller.id, { sum: 96 * MILLION, type: "transfer" })
  expect((await act(buyer, id, "dispute")).frozen).toBe(4)
  give(app, seller.id, { sum: 3 * MILLION, type: "transfer" })
  app.clock.advance(1000)
  expect((await open(buyer, id)).order.frozen).toBe(7)
  const decideAt = (frozen: number) =>
    judge.call("POST", `/api/p2p/mod/orders/${id}/decide`, { action: "release", frozen, note: "" })
  await expect(decideAt(4)).rejects.toMatchObject({ code: "ORDER_CHANGED" })
  // The hold isn't empty, so release pays the 7 as they are and doesn't insist on the full 10.
  await decideAt(7)
  expect([VLM(buyer), VLM(seller)]).toEqual([107, 0])
})

test("a seller who doesn't confirm loses first the buyer's patience, then the line", async () => {
  const { seller, buyer } = await market()
  const ids = [await buy(buyer, seller), await buy(buyer, seller)]
  for (const id of ids) await act(buyer, id, "paid")
  expect((await open(buyer, ids[0]!)).order.can).toMatchObject({ dispute: false, admit: false })
  await seller.call("POST", "/api/p2p/ping")
  app.clock.advance(61 * MINUTE)
  expect((await open(buyer, ids[0]!)).order.can).toMatchObject({ dispute: true, admit: true })
  expect((await overview(seller)).listing).toMatchObject({ listed: true, online: false })
  await expect(seller.call("POST", "/api/p2p/listing/close")).rejects.toMatchObject({ status: 409 })
  // Now 121 minutes after the payment, and the service has opened the dispute itself. The buyer
  // can still admit and the seller still confirm, which closes it without a moderator.
  app.clock.advance(60 * MINUTE)
  expect((await open(buyer, ids[0]!)).order).toMatchObject({ status: "disputed", dispute: { opened_by: "system" } })
  expect(await act(buyer, ids[0]!, "admit")).toMatchObject({ status: "cancelled" })
  expect(await act(seller, ids[1]!, "confirm")).toMatchObject({ status: "completed" })
  // 20 of the 50 were in the two deals. The admitted one gives 10 back and the confirmed one is
  // gone: 30 + 10 = 40.
  expect((await overview(seller)).listing).toMatchObject({ sell_left: 40, frozen: 0, balance: 50 })
})

test("the coins of a deal outlive the seller's account", async () => {
  const { seller, buyer } = await market()
  const id = await buy(buyer, seller)
  // The frozen coins are kept in the order record, so removing the account doesn't touch them.
  app.accounts.removeUser(seller.user)
  expect((await act(buyer, id, "paid")).frozen).toBe(10)
  expect((await open(buyer, id)).order.operator.user.display_name).toBe("Удалённый аккаунт")
})

test("receipts are pictures or PDF, whatever they are called, and only the two sides see them", async () => {
  const { seller, buyer } = await market()
  const id = await buy(buyer, seller)
  const send = (who: Person, bytes: string, fields: Record<string, string> = {}) => {
    const form = new FormData()
    for (const [name, value] of Object.entries(fields)) form.set(name, value)
    // latin1 turns each character below 256 into one byte, so \x89 stays the single byte that a
    // PNG starts with. Name and type claim a PNG whatever is sent, so the different outcomes below
    // can come only from the content.
    form.set("file", new File([Buffer.from(bytes, "latin1")], "чек.png", { type: "image/png" }))
    return who.call<OrderMessageReply>("POST", `/api/p2p/orders/${id}/messages`, form)
  }
  await expect(send(buyer, "<svg onload=alert(1)>")).rejects.toMatchObject({ code: "BAD_INPUT" })
  const { message } = await send(buyer, "\x89PNG\r\n\x1a\n…", { receipt: "1", text: "Вот" })
  expect(message).toMatchObject({ kind: "receipt", text: "Вот", sender: "customer", file: { mime: "image/png" } })
  // Saved as what it is called it could run.
  expect((await send(seller, "%PDF-1.4")).message).toMatchObject({ kind: "statement", file: { name: "чек.png.pdf" } })
  const path = `/api/p2p/orders/${id}/files/${message.id}`
  expect((await seller.request("GET", path)).status).toBe(200)
  expect((await newcomer("stranger").request("GET", path)).status).toBe(404)
  expect((await overview(seller)).orders[0]?.last_message).toMatchObject({ text: "чек.png.pdf", mine: true })
})

const decide = (who: Person, id: number, path: string, body = {}) =>
  who.call("POST", `/api/p2p/mod/orders/${id}/${path}`, { note: "", ...body })
/** A buyer's receipt, a seller's statement. */
const sendProof = (who: Person, id: number) => {
  const form = new FormData()
  form.set("receipt", "1")
  // The sender's id in the content makes the files of one person identical in every deal and
  // different from those of others. The duplicates expected in a moderator's view depend on that.
  form.set("file", new File([`%PDF-1.4 ${who.id}`], "чек.pdf"))
  return who.call("POST", `/api/p2p/orders/${id}/messages`, form)
}

test("a moderator moves only coins that are frozen, once, and never in a deal of their own", async () => {
  const { seller, buyer } = await market()
  const judge = person(`judge${app.state.nextId("t")}`, { staff: true })
  const ids = [await buy(buyer, seller), await buy(buyer, seller), await buy(buyer, seller)]
  for (const id of ids) await act(buyer, id, "paid")
  const [whole, half, back] = ids as [number, number, number]
  await expect(decide(judge, whole, "decide", { action: "release" })).rejects.toMatchObject({ status: 409 })
  await expect(decide(buyer, whole, "decide", { action: "release" })).rejects.toMatchObject({ status: 404 })

  // Time stands still from here on.
  expect((await act(seller, whole, "invite")).can).toMatchObject({ confirm: true, dispute: false, invite: false })
  for (const id of [half, back]) await act(seller, id, "dispute", { note: "Денег нет" })
  // Far beyond the 121 minutes after which a paid deal has become a dispute in the test above;
  // with a moderator invited this one stays as it is.
  app.clock.advance(5 * 60 * MINUTE)
  expect((await open(buyer, whole)).order).toMatchObject({ status: "paid", can: { admit: true, dispute: false } })

  await decide(judge, whole, "decide", { action: "release", note: "Перевод есть в выписке" })
  await decide(judge, half, "decide", { action: "split" })
  await decide(judge, back, "decide", { action: "cancel", block_customer: true, suspend_operator: true })
  await expect(decide(judge, back, "decide", { action: "release" })).rejects.toMatchObject({ status: 409 })
  expect((await open(seller, whole)).order).toMatchObject({
    status: "completed",
    decided_by: "moderator",
    resolution_note: "Перевод есть в выписке",
    can: { appeal: true, chat: true },
  })
  // 100 + 10 released + 5 from the split make 115. The listing below has 20 unsold + 5 from the
  // split + 10 from the cancelled deal = 35, so the total is still 200.
  expect([VLM(buyer), VLM(seller)]).toEqual([115, 50])
  const { listing } = await overview(seller)
  expect(listing).toMatchObject({ sell_left: 35, frozen: 0, status: "off", online_now: false })
  const request = { operator_id: seller.id, version: 1, amount_rub: 834, terms: true }
  await expect(buyer.call("POST", "/api/p2p/buy", request)).rejects.toMatchObject({ status: 403 })
  await expect(list(seller)).rejects.toMatchObject({ status: 403 })

  // The buyer lost the last one, and is heard once more.
  expect((await act(buyer, back, "appeal", { note: "Вот ещё чек" })).can.appeal).toBe(false)
  const { cases } = await judge.call<P2PCasesReply>("GET", "/api/p2p/mod/cases")
  expect(cases?.find(({ id }) => id === back)).toMatchObject({ appealed_by: "customer" })
  // What the seller still has doesn't suffice: it stays theirs.
  await seller.call("POST", "/api/p2p/listing/close")
  // 50 of the balance and 35 from the listing make 85; taking 80 leaves 5, too few for a deal of
  // 10. canFreeze finds that out before anything is frozen, hence the 5 are still there below.
  take(app, seller.id, { sum: 80 * MILLION, type: "transfer" })
  await expect(decide(judge, back, "force-release")).rejects.toMatchObject({ status: 409 })
  expect(VLM(seller)).toBe(5)
  give(app, seller.id, { sum: 80 * MILLION, type: "transfer" })
  await decide(judge, back, "force-release")
  expect([VLM(buyer), VLM(seller)]).toEqual([125, 75])
})

test("a deal that was confirmed before the buyer marked it counts for the seller", async () => {
  const { seller, buyer } = await market()
  await act(seller, await buy(buyer, seller), "confirm")
  expect((await overview(seller)).listing).toMatchObject({ stats: { deals: 1 }, deal_cap_rub: 20_000 })
})

test("a seller who is silent about a receipt loses the dispute, until a moderator looks at it", async () => {
  const { seller, buyer } = await market()
  const judge = person(`judge${app.state.nextId("t")}`, { staff: true })
  const ids = [await buy(buyer, seller), await buy(buyer, seller)]
  for (const id of ids) {
    await act(buyer, id, "paid")
    // Opened before the receipt is sent, so the dispute itself doesn't count as an answer to it;
    // the seller's later message in one of the two deals does.
    await act(seller, id, "dispute")
    await sendProof(buyer, id)
  }
  const [silent, answered] = ids as [number, number]
  const form = new FormData()
  form.set("text", "Денег нет")
  await seller.call("POST", `/api/p2p/orders/${answered}/messages`, form)
  app.clock.advance(121 * MINUTE)
  expect((await open(buyer, answered)).order.status).toBe("disputed")
  expect((await open(buyer, silent)).order).toMatchObject({ status: "completed", decided_by: "auto" })
  const found = await judge.call<P2PCaseInfo>("GET", `/api/p2p/mod/orders/${silent}`)
  expect(found).toMatchObject({
    duplicates: [{ order_id: answered }],
    customer_history: [{ id: answered }],
    sides: { seller: { with_this_buyer: 2, disputes_lost: 1 }, buyer: { kind: "user", deals: 2 } },
  })

  // The buyer has 110 after the verdict and keeps 5, fewer than the 10 to be returned, so takeBack
  // refuses before it moves anything.
  take(app, buyer.id, { sum: 105 * MILLION, type: "transfer" })
  await expect(decide(judge, silent, "reverse")).rejects.toMatchObject({ status: 409 })
  give(app, buyer.id, { sum: 5 * MILLION, type: "transfer" })
  await decide(judge, silent, "reverse")
  // The 10 return to the seller's balance and not to the listing: 50 + 10 = 60. They are cashable
  // again, because the order keeps in released how many of them were.
  expect([VLM(buyer), VLM(seller)]).toEqual([0, 60])
  expect(cashableOf(app, seller.id)).toBe(60 * MILLION)
})

test("who has invited the seller gets a share of what stays sold, and only once", async () => {
  const { seller, buyer } = await market()
  const [inviter, judge] = [newcomer("inviter"), newcomer("judge")]
  Object.assign(judge.user, { staff: true })
  const closed = { login: seller.user.username, salt: "", password: { salt: "", hash: "" }, enc_identity_priv: "" }
  app.accounts.logins.put({ id: seller.id, ref: inviter.user.username, ...closed })
  const id = await buy(buyer, seller)
  await act(buyer, id, "paid")
  await act(seller, id, "dispute")
  await sendProof(buyer, id)
  app.clock.advance(121 * MINUTE)
  await decide(judge, id, "reverse")
  app.clock.advance(3 * DAY)
  // dropShares has removed the share of the reversed deal, so the inviter still has the 100 coins
  // of the start.
  expect(VLM(inviter)).toBe(100)
  for (const path of ["force-release", "close-appeal"]) {
    // force-release completes the deal after all, and this time 0.05 arrives. close-appeal is
    // refused, as nobody has appealed; the error is swallowed because the loop is about whether 3
    // more days bring a second share.
    await decide(judge, id, path).catch(() => {})
    app.clock.advance(3 * DAY)
    expect(VLM(inviter)).toBe(100.05)
  }
})

test("a seller who has answered once is not silent, however many receipts follow", async () => {
  const { seller, buyer } = await market()
  const ids = [await buy(buyer, seller), await buy(buyer, seller), await buy(buyer, seller)]
  for (const id of ids) await act(buyer, id, "paid")
  const [opened, written, proven] = ids as [number, number, number]
  // Sent before the buyer's receipt, and yet an answer to it: a statement counts if it isn't older
  // than the payment.
  await sendProof(seller, proven)
  await act(seller, proven, "dispute")
  await sendProof(buyer, proven)
  await sendProof(buyer, opened)
  // The dispute must be later than the receipt to count as an answer. hasAnswered compares the
  // times strictly, and without this step both could carry the same one.
  app.clock.advance(MINUTE)
  await act(seller, opened, "dispute", { note: "Денег нет, вот выписка" })
  await act(seller, written, "dispute")
  await sendProof(buyer, written)
  const form = new FormData()
  form.set("text", "Денег нет")
  await seller.call("POST", `/api/p2p/orders/${written}/messages`, form)
  // A second receipt, after the seller's answer. decideSilence looks at the first, so this one
  // doesn't make the seller silent again.
  await sendProof(buyer, written)
  app.clock.advance(121 * MINUTE)
  for (const id of ids) expect((await open(buyer, id)).order.status).toBe("disputed")
})
