/*
 * Plays customers, sellers, moderators and the shop against one running test service, by requests
 * to its routes. Tests of a deal begin with start, which sets up a seller and an order and returns
 * a browser at its payment page together with the agreement to post. Clock, shop account and
 * blocked customers are shared by all the tests, so a balance is compared with its value just
 * before, and a block has to be lifted again.
 */
import { randomBytes, randomUUID } from "node:crypto"
import { afterAll, expect, test } from "vitest"
import type { P2PCaseInfo } from "../../contract/p2p.ts"
import type { PayReply, PayView } from "../../contract/pay.ts"
import { openTestApp } from "../../tests/harness/service.ts"
import { MINUTE } from "../base/clock.ts"
import { balanceOf, MILLION } from "../people/balances.ts"

/**
 * Time moved on in one test stays moved on for those after it.
 */
const { app, person, close } = await openTestApp()
afterAll(close)

/**
 * Balances are kept in millionths; the tests compare whole coins.
 */
const VLM = (id: number) => balanceOf(app, id) / MILLION
/**
 * The shop's account comes into being with its first order, so this can be called only after one
 * has been made.
 */
const shopVlm = () => VLM(app.accounts.byUsername("vellomirk_shop")!.id)

async function ask(path: string, init: RequestInit, ip = "10.0.0.1") {
  // The third argument stands for the Node request from which the service learns the customer's
  // address. All browsers here share the default one.
  const response = await app.http.hono.request(path, init, { incoming: { socket: { remoteAddress: ip } } })
  return response
}
async function order(fields: Record<string, string> = {}) {
  const form = new FormData()
  for (const [name, value] of Object.entries({ rub: "834", ...fields })) form.set(name, value)
  const answer = await ask("/api/shop", { method: "POST", body: form })
  // The shop answers a new order with a redirect. Anything else is thrown with its status, so that
  // a test can expect the refusal.
  if (answer.status !== 303) throw Object.assign(new Error(await answer.text()), { status: answer.status })
  // The last part of the address is the shop record's id, not the number of the deal.
  return answer.headers.get("location")!.split("/").pop()!
}
/** A browser at the order's payment page. */
function browserAt(id: string) {
  // One token for each browser: calling browserAt again with the same id gives a stranger to the
  // order.
  const device = randomBytes(32).toString("hex")
  // A fresh key makes each call a new request. Passing the same key twice plays a client that
  // repeats one after losing the answer.
  const send = async <T>(method: string, path: string, body?: object, key: string = randomUUID()): Promise<T> => {
    const isForm = body instanceof FormData
    // A form gets no content type here, because the request has to set it itself along with the
    // boundary between the parts.
    const headers = {
      "x-device": device,
      "idempotency-key": key,
      ...(body && !isForm && { "content-type": "application/json" }),
    }
    const text = isForm ? body : body && JSON.stringify(body)
    const answer = await ask(`/api/pay/o/${id}${path}`, { method, headers, body: text })
    if (!answer.ok) throw Object.assign(new Error(await answer.text()), { status: answer.status })
    return (await answer.json()) as T
  }
  return {
    view: () => send<PayView>("GET", ""),
    post: (path: string, body: object = {}, key?: string) => send<PayReply>("POST", path, body, key),
    send,
  }
}
async function seller() {
  // The number makes the name unique, as several tests need sellers of their own in the same
  // service.
  const recipient = person(`recipient${app.state.nextId("t")}`)
  await recipient.call("POST", "/api/p2p/ping")
  const methods = [{ type: "card", details: "2202 2002", daily_limit_rub: null }]
  // 300 basis points are 3%, and the default order of 834 roubles lies between the two limits.
  const sums = { amount: 50, percent_bps: 300, min_rub: 500, max_rub: 5000 }
  await recipient.call("POST", "/api/p2p/listing", { ...sums, terms: "Со своей карты", about: "", methods })
  return recipient
}
async function start(fields?: Record<string, string>) {
  const recipient = await seller()
  const id = await order(fields)
  const customer = browserAt(id)
  const { operators, order: shown } = await customer.view()
  // Sellers of earlier tests may be on offer too, so this one is picked by id. The version shown
  // to the customer goes back with the agreement.
  const { version } = operators.find(({ user }) => user.id === recipient.id)!
  const agreement = { operator_id: recipient.id, version, terms: true }
  return { recipient, id, customer, agreement, dealId: shown.id }
}

test("the shop gets exactly the coins that the recipient gives, whose answers get lost on the way", async () => {
  const { recipient, customer, agreement, dealId } = await start()
  expect((await customer.view()).order).toMatchObject({ status: "created", pay_total_rub: 834 })
  // The second request is sent after the first has been answered. Run anew, it would fail with a
  // 409, since the order is already taken; so the same code coming back proves that the first
  // answer was repeated.
  const [first, again] = [
    await customer.post("/accept", agreement, "key"),
    await customer.post("/accept", agreement, "key"),
  ]
  expect(first.access_code).toMatch(/^\d{6}$/)
  expect(again).toEqual({ ...first, repeated: true })
  // 834 roubles and the seller's 3%, which is 25.02, make 859.02.
  expect(first.order).toMatchObject({ status: "awaiting_payment", pay_total_rub: 859.02, requisites: { type: "card" } })
  await customer.post("/paid")
  // Taken right before the confirmation, as the sales of other tests go to the same account.
  const before = shopVlm()
  await recipient.call("POST", `/api/p2p/orders/${dealId}/confirm`)
  expect((await customer.view()).order.status).toBe("completed")
  // The seller's 50 is what the cancelled deal further down leaves as well: the coins sold come
  // out of the listing and not out of this balance.
  expect([shopVlm() - before, VLM(recipient.id)]).toEqual([10, 50])
})

test("another device sees nothing of the order without its code, and can't guess it", async () => {
  const { id, customer, agreement } = await start({ description: "Кофе" })
  const { access_code: code } = await customer.post("/accept", agreement)
  const form = new FormData()
  form.set("file", new File(["%PDF-1.4"], "чек.pdf"))
  form.set("receipt", "1")
  const { message } = await customer.send<{ message: { id: number } }>("POST", "/messages", form)

  const stranger = browserAt(id)
  const { order: seen, messages, needs_code } = await stranger.view()
  expect([needs_code, messages, seen.requisites, seen.operator, seen.can]).toEqual([true, [], undefined, undefined, {}])
  await expect(stranger.send("GET", `/files/${message.id}`)).rejects.toMatchObject({ status: 403 })
  await expect(stranger.post("/admit")).rejects.toMatchObject({ status: 403 })

  // Any code but the right one will do, and the right one is random.
  const wrong = code === "000000" ? "111111" : "000000"
  // Every try comes from a new device, which shows that the count belongs to the order. The fifth
  // is still answered with 403; only the next meets the closed door, though its code is right.
  for (let count = 0; count < 5; count++) {
    await expect(browserAt(id).post("/claim", { code: wrong })).rejects.toMatchObject({ status: 403 })
  }
  await expect(browserAt(id).post("/claim", { code })).rejects.toMatchObject({ status: 429 })
  // The device that accepted the offer isn't affected by the closing.
  expect((await customer.view()).order.requisites).toBeDefined()
  // One minute more than claiming stays closed.
  app.clock.advance(16 * MINUTE)
  expect((await stranger.post("/claim", { code })).order.requisites).toBeDefined()
  expect((await stranger.view()).messages.at(-1)).toMatchObject({ kind: "receipt" })
})

test("a customer can take the payment back at once, or calls a moderator who pays the shop", async () => {
  const judge = person(`judge${app.state.nextId("t")}`, { staff: true })
  const wrong = await start()
  await wrong.customer.post("/accept", wrong.agreement)
  await wrong.customer.post("/paid")
  // The coins go back without the seller's doing, yet a late dispute stays possible for an order
  // of a shop.
  expect((await wrong.customer.post("/admit")).order.status).toBe("cancelled")
  expect(VLM(wrong.recipient.id)).toBe(50)
  // It may have been the shop's doing.
  expect((await wrong.customer.post("/dispute")).order).toMatchObject({ status: "disputed", can: { admit: true } })

  const { recipient, customer, agreement, dealId } = await start()
  await customer.post("/accept", agreement)
  // Time stands still, and who has paid can still say so.
  await customer.post("/invite")
  // Without the invitation passDeadline could let the order expire in this time.
  app.clock.advance(40 * MINUTE)
  expect((await customer.post("/paid")).order).toMatchObject({ status: "paid", mod_invited: true })
  const path = `/api/p2p/mod/orders/${dealId}`
  const { sides } = await judge.call<P2PCaseInfo>("GET", path)
  expect(sides.buyer).toMatchObject({ kind: "shop", ip: "10.0.0.1", devices: 1, shop: "Магазин для проб" })
  // A refused decision leaves the case open, so the next one can still be made.
  await expect(judge.call("POST", `${path}/decide`, { action: "split" })).rejects.toMatchObject({ status: 409 })
  const before = shopVlm()
  await judge.call("POST", `${path}/decide`, { action: "release", note: "Чек настоящий" })
  expect((await customer.view()).order).toMatchObject({ status: "completed", resolution_note: "Чек настоящий" })
  expect([shopVlm() - before, VLM(recipient.id)]).toEqual([10, 50])
})

test("a customer whom a moderator has blocked can be let in again: on one machine that is everybody", async () => {
  const judge = person(`judge${app.state.nextId("t")}`, { staff: true })
  const { customer, agreement, dealId } = await start()
  await customer.post("/accept", agreement)
  await customer.post("/invite")
  await judge.call("POST", `/api/p2p/mod/orders/${dealId}/decide`, { action: "cancel", block_customer: true })
  const next = browserAt(await order())
  // Order and device are both new; what is recognised is the address. The refusal comes before the
  // order changes, so the same agreement works once the block is lifted.
  await expect(next.post("/accept", agreement)).rejects.toMatchObject({ status: 403 })
  expect(await (await ask("/api/shop", {})).text()).toContain("10.0.0.1")
  await ask("/api/shop/unblock", { method: "POST" })
  expect((await next.post("/accept", agreement)).order.status).toBe("awaiting_payment")
})

test("where the shop has payments checked, its customer asks the shop", async () => {
  const { id, customer, agreement } = await start({ dispute_mode: "merchant" })
  await customer.post("/accept", agreement)
  await customer.post("/paid")
  // Long enough for the seller to be late with the confirmation, which is what makes the dispute
  // available.
  app.clock.advance(61 * MINUTE)
  expect((await customer.view()).order.can).toMatchObject({ ask_shop: true })
  await expect(customer.post("/dispute")).rejects.toMatchObject({ status: 403 })
  await ask(`/api/shop/${id}/dispute`, { method: "POST" })
  expect((await customer.view()).order.status).toBe("disputed")
})

test("no shop sends its customers to a script", async () => {
  // URL parsing drops the leading space and the line break, so this is a script address although
  // the text doesn't begin like one.
  await expect(order({ return_url: " java\nscript:alert(1)" })).rejects.toMatchObject({ status: 400 })
  const { order: shown } = await browserAt(await order({ return_url: "shopapp://orders/1" })).view()
  expect(shown.return_url).toBe("shopapp://orders/1")
})
