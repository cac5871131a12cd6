/*
 * Pins the Russian plural forms, digit grouping and size units, with the numbers where each rule
 * switches.
 */
import { expect, test } from "vitest"
import { fmtInt, formatSize, pluralRu } from "./format.ts"

test("counts take their Russian form", () => {
  const files = (n: number) => pluralRu(n, "файл", "файла", "файлов")
  // 111 ends in 1, but 111 % 100 is 11, so it takes the form of the teens.
  expect([1, 2, 5, 11, 14, 21, 22, 111, 112, 0].map(files)).toEqual([
    "1 файл",
    "2 файла",
    "5 файлов",
    "11 файлов",
    "14 файлов",
    "21 файл",
    "22 файла",
    "111 файлов",
    "112 файлов",
    "0 файлов",
  ])
  expect(fmtInt(1234567)).toBe("1\u00a0234\u00a0567")
  expect(fmtInt(undefined)).toBe("0")
})

test("sizes stay short and never reach 1024", () => {
  // One byte below 1 МБ is about 1023.999 КБ, past the 1023.95 limit, so it moves up a unit.
  const cases: [number | undefined, string][] = [
    [undefined, "0 Б"],
    [640, "640 Б"],
    [1536, "1,5 КБ"],
    [1024 * 1024 - 1, "1 МБ"],
    [13.25 * 1024 ** 2, "13,3 МБ"],
    [700 * 1024 ** 2, "700 МБ"],
    [2.5 * 1024 ** 3, "2,5 ГБ"],
  ]
  for (const [bytes, text] of cases) expect(formatSize(bytes).replace("\u00a0", " ")).toBe(text)
})
