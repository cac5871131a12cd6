/*
 * Checks the guess of a country from a language tag and the search by name or code.
 */
import { expect, test } from "vitest"
import { FALLBACK_COUNTRIES, findCountries, guessCountry } from "./countries.ts"

test.each([
  ["ru-KZ", "KZ"],
  ["kk-KZ", "KZ"],
  ["de", "RU"],
])("the language %s suggests %s", (language, country) => expect(guessCountry(language)).toBe(country))

// "рус" is found inside "Беларусь" but not in "Россия".
test.each([
  [" kz", "Казахстан"],
  ["росс", "Россия"],
  ["рус", "Беларусь"],
])("looking for «%s» finds «%s»", (typed, names) => {
  const found = findCountries(FALLBACK_COUNTRIES, typed).map(({ name }) => name)
  expect(found.join()).toBe(names)
})
