import { randomBytes } from "node:crypto"
import type {
  DatingFacts,
  DatingGoal,
  DatingHabit,
  DatingKids,
  DatingMe,
  DatingPhotoReply,
  DatingPrefs,
  DatingSwitches,
} from "../../contract/dating.ts"
import { DAY, MINUTE } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { dropFile, fileResponse, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { textOf } from "../base/input.ts"
import { photoLimit, pictureReply, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, take } from "../people/balances.ts"
import { placeOf } from "../people/person-records.ts"
import { checkIsPublic, datingMe, maySee } from "./dating-cards.ts"
import { giveBackIntros } from "./dating-intros.ts"
import {
  areLikesOpen,
  type DatingCard,
  type DatingPerson,
  datingPerson,
  datingStore,
  hasPlus,
  PRICES,
  priceOf,
} from "./dating-records.ts"

const PHOTO_MB = 6
const MOST_PHOTOS = 6
const MOST_INTERESTS = 10

const GOALS: DatingGoal[] = ["relationship", "chat", "meet", "friends"]
const KIDS: DatingKids[] = ["none", "have", "want", "no_want"]
const HABITS: DatingHabit[] = ["no", "sometimes", "yes"]
const SWITCHES = ["active", "hide_from_contacts", "incognito"] as const satisfies (keyof DatingSwitches)[]

function oneOf<T>(value: unknown, known: readonly T[]): T {
  if (!known.includes(value as T)) throw badInput("Неизвестное значение в анкете")
  return value as T
}

function numberIn(value: unknown, least: number, most: number, what: string): number {
  if (!(Number.isInteger(value) && Number(value) >= least && Number(value) <= most)) {
    throw badInput(`${what} — от ${least} до ${most}`)
  }
  return Number(value)
}
const heightOf = (value: unknown, least?: number | null) =>
  value == null ? null : numberIn(value, least ?? 120, 230, "Рост")

/** Each field that the body names. */
function factsIn(body: Record<string, unknown>): Partial<DatingFacts> {
  const readers: { [K in keyof DatingFacts]: (value: unknown) => DatingFacts[K] } = {
    about: (value) => textOf(value, "текст о себе", 300, false),
    goal: (value) => oneOf(value, [null, ...GOALS]),
    interests(value) {
      if (!Array.isArray(value) || value.length > MOST_INTERESTS) throw badInput("Интересов — не больше 10")
      return value.map((interest) => textOf(interest, "интерес", 60))
    },
    height: (value) => heightOf(value),
    kids: (value) => oneOf(value, [null, ...KIDS]),
    smoke: (value) => oneOf(value, [null, ...HABITS]),
    alcohol: (value) => oneOf(value, [null, ...HABITS]),
  }
  const named = Object.entries(readers).filter(([name]) => body[name] !== undefined)
  return Object.fromEntries(named.map(([name, read]) => [name, read(body[name])]))
}

const NEW_CARD: Omit<DatingCard, "id"> = {
  about: "",
  goal: null,
  interests: [],
  height: null,
  kids: null,
  smoke: null,
  alcohol: null,
  active: true,
  hide_from_contacts: false,
  incognito: false,
}

/** The person's own card with its photos, whom they look for, and what they buy. */
export function datingOwn(app: Service) {
  const { http, state, clock, accounts } = app
  const { cards, people } = datingStore(app)

  http.get("/api/dating/me", ({ user }) => datingMe(app, user))

  http.put("/api/dating/me", ({ user, body }): DatingMe => {
    const { id } = datingPerson(app, user)
    const facts = factsIn(body)
    const known = cards.get(id)
    if (!known && Object.keys(facts).length === 0) throw notFound("Анкеты ещё нет")
    const card = { ...(known ?? { ...NEW_CARD, id }), ...facts }
    for (const name of SWITCHES) if (body[name] !== undefined) card[name] = body[name] === true
    if (body.incognito === true && !hasPlus(app, id)) {
      throw new Failure(403, "Инкогнито — в «Знакомства+»", "PLUS_REQUIRED")
    }
    cards.put(card)
    return datingMe(app, user)
  })

  const dropPhotos = (person: DatingPerson) => {
    for (const { file } of person.photos) dropFile(state, file)
  }
  http.delete("/api/dating/me", ({ user }) => {
    const person = datingPerson(app, user)
    dropPhotos(person)
    cards.remove(user.id)
    people.put({ ...person, photos: [], prefs: null })
    giveBackIntros(app)
  })
  clock.everySecond(() => {
    for (const person of people.values()) {
      if (accounts.users.get(person.id)) continue
      dropPhotos(person)
      cards.remove(person.id)
      people.remove(person.id)
    }
  })

  http.put("/api/dating/prefs", ({ user, body }): DatingMe => {
    const person = datingPerson(app, user)
    const age_min = numberIn(body.age_min, 18, 99, "Возраст")
    const prefs: DatingPrefs = {
      ...person.prefs,
      gender: oneOf(body.gender, ["f", "m", "any"]),
      age_min,
      age_max: numberIn(body.age_max, age_min, 99, "Возраст"),
      scope: oneOf(body.scope, ["city", "country", "any"]),
      goal: oneOf(body.goal ?? null, [null, ...GOALS]),
    }
    if (hasPlus(app, user.id)) {
      if (body.height_min !== undefined) prefs.height_min = heightOf(body.height_min)
      if (body.height_max !== undefined) prefs.height_max = heightOf(body.height_max, prefs.height_min)
      if (body.kids !== undefined) prefs.kids = oneOf(body.kids, [null, ...KIDS])
    }
    people.put({ ...person, prefs })
    return datingMe(app, user)
  })

  http.post(
    "/api/dating/photos",
    async ({ user, form }): Promise<DatingPhotoReply> => {
      const bytes = await readPhoto(form?.get("photo"), PHOTO_MB)
      const person = datingPerson(app, user)
      if (person.photos.length >= MOST_PHOTOS) throw new Failure(409, `Не больше ${MOST_PHOTOS} фото`)
      // The owner's id stands in front: the photo's address tells whose it is.
      const id = `${user.id}-${randomBytes(12).toString("base64url")}`
      people.put({ ...person, photos: [...person.photos, { id, file: keepFile(state, bytes) }] })
      return { me: datingMe(app, user) }
    },
    { limit: photoLimit(PHOTO_MB) },
  )

  http.post("/api/dating/photos/order", ({ user, body }): DatingMe => {
    const person = datingPerson(app, user)
    const ids: unknown[] = Array.isArray(body.ids) ? body.ids : []
    const photos = ids.flatMap((id) => person.photos.find((photo) => photo.id === id) ?? [])
    if (new Set(photos).size !== person.photos.length || photos.length !== ids.length) {
      throw new Failure(409, "Фото уже другие — попробуйте ещё раз")
    }
    people.put({ ...person, photos })
    return datingMe(app, user)
  })

  http.delete("/api/dating/photos/:id", ({ user, params }): DatingMe => {
    const person = datingPerson(app, user)
    dropFile(state, person.photos.find(({ id }) => id === params.id)?.file)
    people.put({ ...person, photos: person.photos.filter(({ id }) => id !== params.id) })
    return datingMe(app, user)
  })

  http.get("/api/dating/photos/:id/file", async ({ user, params }) => {
    datingPerson(app, user)
    const { id = "" } = params
    if (id.startsWith("drawn-")) return drawnPhoto(Number(id.slice(6)))
    const ownerId = Number.parseInt(id, 10)
    const photo = people.get(ownerId)?.photos.find((own) => own.id === id)
    if (!photo || !maySee(app, user.id, ownerId)) throw notFound("Фото недоступно")
    const response = fileResponse(state, photo.file)
    // Whoever may not see it tomorrow must not find it in the browser.
    response.headers.set("Cache-Control", "no-store")
    return response
  })

  const charge = ({ user, body }: Call, ware: "boost" | "likes_unlock" | "plus", note: string) => {
    checkPrice(priceOf(ware), body.expected_price)
    take(app, user.id, { sum: priceOf(ware), type: "charge", note })
  }

  http.post("/api/dating/boost", (call): DatingMe => {
    const { user } = call
    const person = datingPerson(app, user)
    // With a hidden card, or a hidden city, it would be paid for nothing.
    checkIsPublic(app, user.id)
    if (placeOf(app, user.id).city_privacy !== "all") {
      throw new Failure(409, "Буст поднимает анкету в вашем городе — откройте город всем в профиле", "CITY_HIDDEN")
    }
    charge(call, "boost", "Знакомства: буст")
    people.put({ ...person, boosted_until: clock.longer(person.boosted_until, PRICES.boost_minutes * MINUTE) })
    return datingMe(app, user)
  })

  http.post("/api/dating/likes/unlock", (call): DatingMe => {
    const { user } = call
    const person = datingPerson(app, user)
    if (!areLikesOpen(app, person)) {
      charge(call, "likes_unlock", "Знакомства: кто меня лайкнул")
      people.put({ ...person, likes_until: clock.longer(null, DAY) })
    }
    return datingMe(app, user)
  })

  http.post("/api/dating/plus", (call): DatingMe => {
    const { user } = call
    const person = datingPerson(app, user)
    charge(call, "plus", "Знакомства+")
    people.put({ ...person, plus_until: clock.longer(person.plus_until, PRICES.plus_days * DAY) })
    return datingMe(app, user)
  })
}

/** Stands for somebody whose photo must not leave the service: what a client blurs it can also show. */
function drawnPhoto(number: number): Promise<Response> {
  const hue = ((number || 0) * 137) % 360
  const fill = (turn: number, light: number) => `fill="hsl(${(hue + turn) % 360}, 34%, ${light}%)"`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="120"><rect width="90" height="120" ${fill(0, 62)}/>
    <ellipse cx="45" cy="122" rx="38" ry="42" ${fill(150, 38)}/><circle cx="45" cy="52" r="22" ${fill(30, 74)}/></svg>`
  return pictureReply(svg)
}
