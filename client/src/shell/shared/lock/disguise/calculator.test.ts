/*
 * Plays strings of keys through the calculator and checks what it shows and which PINs it would
 * try.
 */
import { expect, test } from "vitest"
import { CLEARED, press, typedPins } from "./calculator.ts"

const type = (keys: string) => [...keys].reduce(press, CLEARED)

// A second operator in a row replaces the first, so "5+×2=" is 5×2. There is no precedence:
// "2+3×4=" is 5×4.
test.each([
  ["0.1+0.2=", "0.3"],
  ["1÷3=", "0.333333333333"],
  ["999999999999×1000000000000=", "9.99999999999e+23"],
  ["1÷0=", "Ошибка"],
  ["5+×2=", "10"],
  ["2+3×4=", "20"],
  ["07", "7"],
  [".", "0."],
  ["1.2.3", "1.23"],
  ["5±", "-5"],
  ["50%", "0.5"],
  ["12+C", "0"],
  ["8−3==", "5"],
  ["8−3=7", "7"],
])("%s shows %s", (keys, display) => {
  expect(type(keys).display).toBe(display)
})

// In the last case typed keeps the zero that the display drops, so both forms are tried.
test.each([
  ["1234", "1234"],
  ["12345678", "12345678"],
  ["1000+234=", "1234"],
  // The display drops the zeros.
  ["0000", "0000"],
  ["0123", "0123"],
  ["7C01234", "01234 1234"],
])("%s tries %s as a PIN", (keys, pins) => expect(typedPins(type(keys)).join(" ")).toBe(pins))

test.each(["123", "123456789", "12.34", "1234±", "12±3456", "1+1234", "1234+", "1+0123"])("%s is no PIN", (keys) =>
  expect(typedPins(type(keys))).toEqual([]),
)
