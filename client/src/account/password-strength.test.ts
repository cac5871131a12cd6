/*
 * Pins the score for passwords on either side of the thresholds.
 */
import { expect, test } from "vitest"
import { passwordStrength } from "./password-strength.ts"

test.each([
  ["", undefined],
  ["Qwerty12", 0],
  ["qwerty777", 0],
  ["ыыыыыыыыыыыыыы", 0],
  ["HIJKLMNOP", 0],
  ["!", 0],
  ["короткий", 0],
  ["Коротк1й", 1],
  ["длинныйбуквы", 1],
  ["длинный2слов", 2],
  ["Длинный2слов", 3],
  ["длинныебезвсего", 2],
  ["9876543210", 1],
])("%s rates %s", (password, score) => {
  // `?.` turns the null for an empty password into the undefined its row expects.
  expect(passwordStrength(password)?.score).toBe(score)
})
