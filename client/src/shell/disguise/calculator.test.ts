import { expect, test } from "vitest"
import { CLEARED, press, typedPin } from "./calculator.ts"

const type = (keys: string) => [...keys].reduce(press, CLEARED)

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

test("only a plain entry of 4 to 8 digits is tried as a PIN", () => {
  const tried = (keys: string) => typedPin(type(keys))
  expect(tried("1234")).toBe("1234")
  expect(tried("12345678")).toBe("12345678")
  expect(tried("1000+234=")).toBe("1234")
  for (const keys of ["123", "123456789", "12.34", "1234±", "1+1234", "1234+"]) expect(tried(keys)).toBeNull()
})
