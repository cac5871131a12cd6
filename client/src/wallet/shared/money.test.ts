import { expect, test } from "vitest"
import {
  cutSum,
  fmtCoin,
  fmtMoney,
  fmtRub,
  fmtRubExact,
  fmtVlm,
  fromMillionths,
  lackingOf,
  millionths,
  readSum,
  typedSum,
} from "./money.ts"

const plain = (text: string) => text.replaceAll("\u00a0", " ")

test("sums read as people write them", () => {
  const shown: [string, string][] = [
    [fmtVlm(12345.678), "12 345,68"],
    [fmtVlm(null), "0"],
    [fmtVlm("", 2), "0"],
    [fmtVlm(1.005, 6), "1,005"],
    [fmtVlm(2.5, 0), "3"],
    [fmtCoin(0.5), "0,5 USDT VLM"],
    [fmtRub(1499.5), "1 500 ₽"],
    [fmtRub(-2.5), "-2 ₽"],
    [fmtRubExact(1500), "1 500 ₽"],
    [fmtRubExact(99.5), "99,50 ₽"],
    [fmtRubExact(1500.996), "1 501 ₽"],
    [fmtMoney(2, 80, true), "160 ₽"],
    [fmtMoney(2, 0, true), "2 USDT VLM"],
  ]
  for (const [text, expected] of shown) expect(plain(text)).toBe(expected)
})

test("what is typed and counted loses nothing and invents nothing", () => {
  expect(["12,5", "", "1,2,3", "0.1 ", "x"].map(readSum)).toEqual([12.5, 0, null, 0.1, null])
  expect([typedSum("a12,3456x", 2), typedSum("1 000"), typedSum("0.1234567")]).toEqual(["12,34", "1000", "0.123456"])
  expect(readSum(typedSum("12.345,67", 2))).toBeNull()
  expect([cutSum(1.2345678, 6), cutSum(1.2345678 * 0.25, 6), cutSum(0.29, 2), cutSum(12.345, 2)]).toEqual([
    1.234567, 0.308641, 0.29, 12.34,
  ])
  expect(fromMillionths(millionths(0.1) + millionths(0.2))).toBe(0.3)
  expect([lackingOf(1.1, 1), lackingOf(0.3, 0.1 + 0.2), lackingOf(5, null)]).toEqual([0.1, 0, 5])
  expect([lackingOf(5, 4.999999), lackingOf(5, 4.98)]).toEqual([0.01, 0.02])
})
