import { afterAll, expect, test } from "vitest"
import { openTestApp } from "../../tests/harness/service.ts"
import { balanceOf, MILLION } from "./balances.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const [anna, boris] = [person("anna", { adult: true }), person("boris")]
const ADDRESS = "UQAREREREREREREREREREREREREREREREREREREREREREbvW"
const AD = { title: "Ромашка", text: "Цветы с доставкой", url: "@boris", places: ["channels"], speed: 2, budget: 5 }

test.each<[path: string, body: object, price: number, taken?: number]>([
  ["/api/vlm/premium", { months: 3 }, 13.47],
  ["/api/gifts/send", { to_id: boris.id, catalog_id: 2, attach_vlm: 1 }, 3.5],
  ["/api/vlm/payouts", { amount: 10, address: ADDRESS }, 0.5, 10],
  ["/api/board/shop", {}, 10],
  ["/api/dating/plus", {}, 6],
  ["/api/ads/campaigns", AD, 4, 5],
])("%s takes no more than the person was shown", async (path, body, price, taken = price) => {
  const before = balanceOf(app, anna.id)
  const pay = (expected_price: number) => anna.call("POST", path, { ...body, expected_price })
  await expect(pay(price - 0.01)).rejects.toMatchObject({ status: 409, code: "PRICE_CHANGED", amount: price })
  expect(balanceOf(app, anna.id)).toBe(before)
  await pay(price)
  expect((before - balanceOf(app, anna.id)) / MILLION).toBeCloseTo(taken, 6)
})
