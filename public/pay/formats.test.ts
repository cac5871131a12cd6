import { expect, test } from "vitest"
import type { P2PMessage, P2PSender } from "../../contract/p2p.ts"
import type { PayOrder } from "../../contract/pay.ts"
import { destination, left, offersInvite, plain, plainDetails, rub, safeLink, waysToPay } from "./formats.ts"

test("sums and times as banks and people write them", () => {
  const blanks = /\s/g
  expect([1500, 575.5, 0.999].map((sum) => rub(sum).replace(blanks, " "))).toEqual(["1 500 ₽", "575,50 ₽", "1 ₽"])
  expect([1500, 575.5].map(plain)).toEqual(["1500,00", "575,50"])
  expect([90 * 60_000, 65_900, -1].map(left)).toEqual(["90:00", "1:05", "0:00"])
})

test("where the money goes, in one line and for the clipboard", () => {
  const sbp = { type: "sbp" as const, bank: "Т-Банк", details: "+7 900 123", holder: "Вера П." }
  const text = { type: "text" as const, details: "Счёт 1\nБИК 2" }
  expect(destination(sbp)).toBe("СБП Т-Банк · +7 900 123 · Вера П.")
  expect([sbp, text].map(plainDetails)).toEqual(["+7900123", "Счёт 1\nБИК 2"])
  expect(waysToPay([sbp, text, { type: "card" }, sbp])).toBe("СБП · Т-Банк, Реквизиты, Карта")
})

test("a moderator is offered when both have spoken, and in every dispute", () => {
  const talk = (...senders: P2PSender[]) => senders.map((sender, id) => ({ sender, id }) as P2PMessage)
  const order = { status: "paid", can: { invite: true } } as PayOrder
  const cases: [P2PSender[], boolean][] = [
    [["operator", "operator", "operator", "system"], false],
    [["operator", "operator", "operator", "operator"], false],
    [["operator", "operator", "operator", "customer"], true],
    [["operator", "merchant", "merchant", "merchant"], true],
  ]
  for (const [senders, offered] of cases) expect(offersInvite(order, talk(...senders)), senders.join()).toBe(offered)
  expect(offersInvite({ ...order, status: "disputed" }, [])).toBe(true)
  expect(offersInvite({ ...order, status: "disputed", can: {} }, [])).toBe(false)
})

test("the way back leads to a shop or its app, never into a script", () => {
  expect(safeLink("shopapp://orders/1")).toBe("shopapp://orders/1")
  for (const address of ["javascript:alert(1)", " JAVA\nscript:alert(1)", "orders/1", "", undefined]) {
    expect(safeLink(address), address).toBeNull()
  }
})
