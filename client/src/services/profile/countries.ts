/*
 * Supplies the country list, a first guess and the search over it. The loaded list is kept at
 * module level, so forms opened later on the page share it.
 */
import type { CountriesReply, CountryEntry } from "@contract/profile.ts"
import { withTimeout } from "@/core/base/async.ts"
import { api } from "@/core/net/api.ts"

export const FALLBACK_COUNTRIES: readonly CountryEntry[] = Object.entries({
  RU: "Россия",
  KZ: "Казахстан",
  UA: "Украина",
  BY: "Беларусь",
  UZ: "Узбекистан",
  KG: "Киргизия",
  AM: "Армения",
  GE: "Грузия",
  AZ: "Азербайджан",
  MD: "Молдова",
  TR: "Турция",
  AE: "ОАЭ",
  XX: "Другая страна",
}).map(([code, name]) => ({ code, name }))

/**
 * Keys are lower case, as guessCountry lowers the tag before looking.
 */
const LANGUAGE_COUNTRIES: Record<string, string> = {
  ru: "RU",
  "ru-ru": "RU",
  "ru-kz": "KZ",
  kk: "KZ",
  uk: "UA",
  be: "BY",
  uz: "UZ",
  ky: "KG",
  hy: "AM",
  ka: "GE",
  az: "AZ",
  tr: "TR",
}

/** By the browser's language. */
export function guessCountry(language = navigator.language): string {
  const tag = language.toLowerCase()
  // The whole tag goes first, then its language: "kk-KZ" isn't listed, but "kk" gives KZ. Unknown
  // languages end at RU.
  return LANGUAGE_COUNTRIES[tag] ?? LANGUAGE_COUNTRIES[tag.split("-")[0]!] ?? "RU"
}

let loaded: readonly CountryEntry[] | undefined

/** Empty until the service has told them. */
export const knownCountries = () => loaded ?? []

/** Never fails: without an answer it is the short list, and the next form asks again. */
export async function loadCountries(): Promise<readonly CountryEntry[]> {
  if (loaded) return loaded
  try {
    const { countries } = await withTimeout(api<CountriesReply>("/api/geo/countries", { auth: false }), 6000)
    // An empty answer isn't kept, so the next call asks again.
    if (countries.length > 0) loaded = countries
  } catch {}
  return loaded ?? FALLBACK_COUNTRIES
}

export function findCountries(countries: readonly CountryEntry[], typed: string): readonly CountryEntry[] {
  // An empty search matches every name and returns the whole list.
  const wanted = typed.trim().toLowerCase()
  // Names match in part, codes only as a whole.
  return countries.filter(({ code, name }) => name.toLowerCase().includes(wanted) || code.toLowerCase() === wanted)
}
