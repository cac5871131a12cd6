import type { CardLiveState, DepositQuote, RubDepositReply, RubDepositsReply } from "@contract/deposits.ts"
import type { WalletRecord } from "@contract/wallet.ts"
import { afterAll, expect, test } from "vitest"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"
import { rublesFor, sumFor } from "./deposits-store.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const path = "/api/vlm/deposit/rub"
const START = 100
const balance = async (who: Person) => (await who.call<WalletRecord>("GET", "/api/vlm/wallet")).balances.VLM! - START
const topUp = async (who: Person, method: string, rub: number, more = {}) => {
  const quote = await who.call<DepositQuote>("GET", `${path}/quote?method=${method}&rub=${rub}`)
  const { deposit } = await who.call<RubDepositReply>("POST", path, { vlm: quote.vlm, method, ...more })
  expect(deposit).toMatchObject({ rub, vlm: quote.vlm })
  return deposit
}
const find = async (who: Person, id: number) => (await who.call<RubDepositReply>("GET", `${path}/${id}`)).deposit
const steps = (count: number) => {
  for (let i = 0; i < count; i++) app.clock.advance(1000)
}

test("a request costs the roubles that its quote has named, for every sum", () => {
  const sums = Array.from({ length: 1000 }, (_, index) => 500 + 97 * index)
  for (const method of ["cardpay", "sbp", "rfnspk"]) {
    expect(sums.filter((rub) => rublesFor(method, sumFor(method, rub)) !== rub)).toEqual([])
  }
})

test.each([
  { codes: ["1111", "1234"], ends: { status: "paid" }, live: { done: true, codes_entered: 2 }, later: 1 },
  { codes: ["9999"], ends: { status: "failed" }, live: { declined: true, codes_entered: 1 }, later: 0 },
  { codes: ["1", "2", "3"], ends: { status: "failed" }, live: { declined: true, codes_entered: 3 }, later: 0 },
  { codes: ["5555"], ends: { status: "pending" }, live: { done: true }, later: 1 },
])("a card and the codes $codes", async ({ codes, ends, live, later }) => {
  const [anna, boris] = [person(`anna${codes}`), person(`boris${codes}`)]
  const { id, vlm } = await topUp(anna, "cardpay", 1500)
  const card = { pan: "4111111111111111", exp: "1230", cvc: "737" }
  await expect(boris.call("POST", `${path}/${id}/card`, card)).rejects.toMatchObject({ status: 404 })
  await anna.call("POST", `${path}/${id}/card`, card)
  await expect(anna.call("POST", `${path}/${id}/card`, card)).rejects.toMatchObject({ status: 409 })
  steps(3)
  for (const code of codes) {
    await anna.call("POST", `${path}/${id}/card-code`, { code })
    steps(2)
  }
  steps(4)
  expect(await find(anna, id)).toMatchObject(ends)
  expect(await anna.call<CardLiveState>("GET", `${path}/${id}/card-live`)).toMatchObject(live)
  // Long after its time, and nothing comes a second time.
  app.clock.advance(3 * 3600_000)
  steps(2)
  expect(await balance(anna)).toBeCloseTo(later * vlm, 6)
  const { payout } = await anna.call<WalletRecord>("GET", "/api/vlm/wallet")
  expect(payout.withdrawable).toBe(START)
})

test("a right code counts, though the time runs out while the bank looks at it", async () => {
  const anna = person("late_anna")
  const { id, vlm } = await topUp(anna, "cardpay", 1500)
  await anna.call("POST", `${path}/${id}/card`, { pan: "4111111111111111", exp: "1230", cvc: "737" })
  steps(3)
  await anna.call("POST", `${path}/${id}/card-code`, { code: "1234" })
  app.clock.advance(3600_000)
  steps(6)
  expect(await balance(anna)).toBeCloseTo(vlm, 6)
})

test("a payment link is paid once, also when its time is over", async () => {
  const anna = person("anna")
  await expect(topUp(anna, "sbp", 1500, { phone: "+7 812 345-67-89" })).rejects.toMatchObject({ status: 400 })
  const first = await topUp(anna, "sbp", 1500, { phone: "+7 912 345-67-89" })
  const second = await topUp(anna, "rfnspk", 2000)
  await topUp(anna, "cardpay", 1000)
  await expect(topUp(anna, "cardpay", 1000)).rejects.toMatchObject({ status: 409 })
  steps(2)
  const pay = async (id: number) => {
    const { pay_url } = await find(anna, id)
    const response = await anna.request("POST", new URL(pay_url!).pathname, new FormData())
    expect(response.status).toBe(303)
  }
  await pay(first.id)
  app.clock.advance(3600_000)
  expect(await find(anna, second.id)).toMatchObject({ status: "expired", late_possible: true })
  for (const { id } of [first, second, second]) await pay(id)
  expect(await balance(anna)).toBeCloseTo(first.vlm + second.vlm, 6)

  const { deposits, open } = await anna.call<RubDepositsReply>("GET", path)
  expect([open, ...deposits.map(({ status }) => status)]).toEqual([0, "expired", "paid", "paid"])
  app.clock.advance(DAY)
  expect((await anna.call<RubDepositsReply>("GET", path)).deposits).toEqual([])
})

test("USDT that were sent in can leave again, and a page sent twice is one transfer", async () => {
  const anna = person("vera")
  const { link } = await anna.call<{ link: string }>("GET", "/api/vlm/deposit/ton")
  for (const usdt of ["12.5", "12.5", "0.5"]) {
    const form = new FormData()
    form.set("transfer", usdt)
    form.set("usdt", usdt)
    await anna.request("POST", new URL(link).pathname, form)
  }
  expect(await balance(anna)).toBe(12.5)
  expect((await anna.call<WalletRecord>("GET", "/api/vlm/wallet")).payout.withdrawable).toBe(START + 12.5)
})
