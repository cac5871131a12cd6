import { expect, test } from "vitest"
import { initialsOf, isOfficial, nameHue } from "./person.ts"

test("the hue of a name counts whole characters", () => {
  const hues = { "?": 63, A: 65, AB: 281, Анна: 232, "😀": 277 }
  for (const [name, hue] of Object.entries(hues)) expect(nameHue(name), name).toBe(hue)
})

test("official are the team, the marked, and names that begin with the product's", () => {
  expect(["VellomirkNews", "VELLOMRK_help"].every((username) => isOfficial({ username }))).toBe(true)
  expect([{ staff: true }, { official: true }].every(isOfficial)).toBe(true)
  expect([{ username: "my_vellomirk" }, {}, null].some(isOfficial)).toBe(false)
})

test("initials", () => {
  const names = {
    "анна Ковалёва": "АК",
    Борис: "Б",
    "😀 Котики": "К",
    "👩‍🚀": "👩‍🚀",
    "«Дача» и ко": "ДК",
    "?": "?",
    "  ": "?",
  }
  for (const [name, initials] of Object.entries(names)) expect(initialsOf(name), name).toBe(initials)
})
