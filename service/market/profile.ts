import type { CitiesReply, CountriesReply, ProfileStatus } from "../../contract/profile.ts"
import { DAY } from "../base/clock.ts"
import { badInput } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { type PlaceRecord, placeOf, placesTable } from "../people/person-records.ts"

const LONGEST_CITY = 64
const TERMS = [7, 14, 30, 90]

/** What the country's name is in Russian the platform knows. */
const CODES =
  "RU KZ UA BY UZ KG AM GE AZ MD TJ TM TR AE DE PL LT LV EE FI CZ BG RS ME CY IL TH VN ID CN KR IN EG ES IT FR GB PT US CA AR BR MN"
const names = new Intl.DisplayNames("ru", { type: "region" })
const COUNTRIES = [
  ...CODES.split(" ").map((code) => ({ code, name: names.of(code) ?? code })),
  { code: "XX", name: "Другая страна" },
]

const CITIES: Record<string, string[]> = {
  RU: [
    ...["Москва", "Санкт-Петербург", "Новосибирск", "Екатеринбург", "Казань", "Нижний Новгород", "Красноярск"],
    ...["Челябинск", "Самара", "Уфа", "Ростов-на-Дону", "Краснодар", "Омск", "Воронеж", "Пермь", "Волгоград"],
    ...["Саратов", "Тюмень", "Тула", "Сочи", "Иркутск", "Хабаровск", "Владивосток", "Ярославль", "Калининград"],
  ],
  KZ: ["Алматы", "Астана", "Шымкент", "Караганда", "Актобе"],
  BY: ["Минск", "Гомель", "Гродно", "Брест", "Витебск", "Могилёв"],
  UZ: ["Ташкент", "Самарканд", "Бухара"],
  KG: ["Бишкек", "Ош"],
  AM: ["Ереван", "Гюмри"],
  GE: ["Тбилиси", "Батуми"],
  TR: ["Стамбул", "Анталья", "Анкара"],
}

export function geoFor(app: Service, userId: number): ProfileStatus {
  const { country, city, gender, current_city, current_city_until, city_privacy } = placeOf(app, userId)
  const isAway = (current_city_until ?? "") > app.clock.stamp()
  return {
    country,
    city,
    gender,
    complete: country !== "",
    current_city: isAway ? current_city : "",
    current_city_until: isAway ? current_city_until : null,
    privacy: { city: city_privacy },
  }
}

export function profile(app: Service) {
  const { http, clock } = app

  http.open.get("/api/geo/countries", (): CountriesReply => ({ countries: COUNTRIES }))

  http.open.get("/api/geo/cities", ({ query }): CitiesReply => {
    const typed = String(query.q ?? "").toLowerCase()
    const found = (CITIES[String(query.country)] ?? []).filter((name) => name.toLowerCase().startsWith(typed))
    return { cities: found.slice(0, Number(query.limit) || 12).map((name) => ({ key: name, name })) }
  })

  http.get("/api/profile/status", ({ user }) => geoFor(app, user.id))

  http.patch("/api/profile", ({ user, body }) => {
    const next: PlaceRecord = { ...placeOf(app, user.id) }
    if (body.country !== undefined) {
      if (!COUNTRIES.some(({ code }) => code === body.country)) throw badInput("Выберите страну")
      next.country = String(body.country)
    }
    if (body.city !== undefined) next.city = textOf(body.city, "город", LONGEST_CITY, false)
    if (body.gender !== undefined) {
      const { gender } = body
      if (gender !== null && gender !== "m" && gender !== "f" && gender !== "other") throw badInput("Неизвестный пол")
      next.gender = gender
    }
    if (body.privacy !== undefined) {
      const { city } = (body.privacy ?? {}) as { city?: unknown }
      if (city !== "all" && city !== "contacts" && city !== "nobody") throw badInput("Неизвестная настройка")
      next.city_privacy = city
    }
    if (body.current_city === null) Object.assign(next, { current_city: "", current_city_until: null })
    else if (body.current_city !== undefined) {
      if (!next.country) throw badInput("Сначала укажите страну в профиле")
      const days = Number(body.current_city_days)
      if (!TERMS.includes(days)) throw badInput("Неверный срок")
      next.current_city = textOf(body.current_city, "город", LONGEST_CITY)
      next.current_city_until = clock.stamp(days * DAY)
    }
    placesTable(app).put(next)
    return geoFor(app, user.id)
  })
}
