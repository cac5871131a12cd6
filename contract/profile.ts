import type { ServerTime } from "./common.ts"

export type Gender = "m" | "f" | "other"
export type CityPrivacy = "all" | "contacts" | "nobody"

/** Where somebody lives; empty texts for what they haven't told. */
export interface ProfileGeo {
  /** Two capital letters; "XX" for a country that no list has. */
  country: string
  city: string
  gender: Gender | null
}

/** GET "/api/profile/status" and PATCH "/api/profile" */
export interface ProfileStatus extends ProfileGeo {
  complete: boolean
  /** Where they are for some time; empty when at home. */
  current_city: string
  current_city_until: ServerTime | null
  privacy: { city: CityPrivacy }
}

/** PATCH "/api/profile": only what it names is changed. */
export type ProfileChange =
  | ProfileGeo
  | { privacy: { city: CityPrivacy } }
  | { current_city: string; current_city_days: number }
  | { current_city: null }

export interface CountryEntry {
  code: string
  name: string
}

/** GET "/api/geo/countries" */
export interface CountriesReply {
  countries: CountryEntry[]
}

/** GET "/api/geo/cities?country=…&q=…&limit=…" */
export interface CitiesReply {
  cities: { key: string; name: string }[]
}
