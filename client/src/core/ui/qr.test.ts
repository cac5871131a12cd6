import decodeQr from "qr/decode.js"
import { expect, test } from "vitest"
import { encodeQr, qrPenalty, qrSvgPath } from "./qr.ts"

/** Draws the path as its callers do, 4 px a module, and lets a decoder look at it. */
function readBack(path: string, size: number): string {
  const scale = 4
  const side = (size + 8) * scale
  const pixels = new Uint8ClampedArray(side * side * 4).fill(255)
  for (const [, x, y] of path.matchAll(/M(\d+) (\d+)h1v1h-1z/g)) {
    for (let dy = 0; dy < scale; dy++) {
      const start = ((Number(y) * scale + dy) * side + Number(x) * scale) * 4
      for (let dx = 0; dx < scale; dx++) pixels.fill(0, start + dx * 4, start + dx * 4 + 3)
    }
  }
  return decodeQr({ width: side, height: side, data: pixels })
}

// The longest text of each version, and the first that needs the next one.
const LONGEST = [14, 26, 42, 62, 84, 106, 122, 152, 180, 213]

test("every version and mask is read back as the text it was made of", () => {
  LONGEST.forEach((length, index) => {
    const text = "vellomirk://Ω".padEnd(length - 1, "0123456789abcdef")
    expect(new TextEncoder().encode(text).length).toBe(length)
    for (const mask of [undefined, 0, 1, 2, 3, 4, 5, 6, 7]) {
      const symbol = encodeQr(text, { mask })
      expect(symbol).toMatchObject({ version: index + 1, size: 4 * index + 21 })
      expect(readBack(qrSvgPath(symbol), symbol.size), `version ${index + 1}, mask ${mask}`).toBe(text)
    }
    if (length < 213) expect(encodeQr("x".repeat(length + 1)).version).toBe(index + 2)
  })
  expect(() => encodeQr("x".repeat(214))).toThrow("Слишком длинный текст для QR-кода")
})

test("letters count by their bytes; an empty text has a symbol too", () => {
  expect(encodeQr("Приветы").version).toBe(1)
  expect(encodeQr("Приветик").version).toBe(2)
  expect(encodeQr("").version).toBe(1)
  expect(qrSvgPath(encodeQr("")).startsWith("M4 4h1v1h-1z")).toBe(true)
})

test("the mask with the lowest penalty wins, the lower number among equals", () => {
  for (const text of ["a", "https://vellomirk.example/u/anna", "Приветик"]) {
    const chosen = encodeQr(text)
    const scores = Array.from({ length: 8 }, (_, mask) => qrPenalty(encodeQr(text, { mask })))
    expect(chosen.score).toBe(Math.min(...scores))
    expect(chosen.mask).toBe(scores.indexOf(chosen.score!))
  }
  expect(encodeQr("a", { mask: 5 })).not.toHaveProperty("score")
  // Rows of 5: 8 runs of 3 points each way, 16 light squares; all light is 50 % off the middle.
  expect(qrPenalty({ size: 5, raw: new Uint8Array(25) })).toBe(10 * 3 + 16 * 3 + 100)
})
