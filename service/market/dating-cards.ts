/*
 * Decides whether a dating card is public, who may see it and what a reader gets to know from it,
 * and builds the replies about cards, matches, limits and the person's own page. Visibility has
 * two layers: the blockers, which hold for every other reader, and `maySee`, which adds blocks,
 * matches, refusals, contacts and incognito for one pair of people. The lists of likes, messages
 * and matches are filtered anew from `datingStore` at each call.
 */
import type { DatingLimits, DatingMatch, DatingMe, DatingPrefs, DatingProfile } from "../../contract/dating.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY, isoTime, timeMs } from "../base/clock.ts"
import { Failure, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { isBlockedBetween } from "../people/blocks.ts"
import { cityFor, personFor } from "../people/people.ts"
import { contactsTable, placeOf } from "../people/person-records.ts"
import { shownGifts } from "../wallet/gifts.ts"
import {
  areLikesOpen,
  type DatingPerson,
  datingPerson,
  datingStore,
  hasPlus,
  isAhead,
  type MatchRecord,
  PRICES,
  swipeOf,
} from "./dating-records.ts"
import { geoFor } from "./profile.ts"

/** So many people complain within a day, and the card waits for a moderator, who takes as long. */
const COMPLAINTS = 3

/** Why nobody sees the card. */
function blockersOf(app: Service, userId: number): DatingMe["blockers"] {
  const { cards, people, complaintsAbout } = datingStore(app)
  const { country, city, gender } = geoFor(app, userId)
  const card = cards.get(userId)
  // A complaint counts for one day from its own time, so the card can come back by itself. With
  // complaints at hours 0, 5 and 10 it is hidden from hour 10; at hour 24 the first drops out and
  // two are left.
  const complaints = complaintsAbout(userId).filter(({ at }) => at + DAY > app.clock.now())
  // The order matters, since `checkIsPublic` reports only the first reason that applies. Without a
  // country one reason stands for the whole profile, and those for city and gender stay silent. A
  // missing card gives NO_CARD but not PAUSED, because `undefined === false` doesn't hold.
  const reasons: [applies: boolean, code: string, text: string][] = [
    [!country, "PROFILE_INCOMPLETE", "Заполните профиль: страна, город и пол"],
    [country !== "" && !city, "NO_CITY", "Укажите город в профиле"],
    [country !== "" && !gender, "NO_GENDER", "Укажите пол в профиле"],
    [!people.get(userId)?.photos.length, "NO_PHOTO", "Добавьте хотя бы одно фото"],
    [!card, "NO_CARD", "Расскажите о себе и сохраните анкету"],
    [card?.active === false, "PAUSED", "Анкета на паузе — снимите её, чтобы вас снова видели"],
    [complaints.length >= COMPLAINTS, "HIDDEN", "На анкету жаловались — её проверяет модератор"],
  ]
  return reasons.filter(([applies]) => applies).map(([, code, text]) => ({ code, text }))
}

export const isPublic = (app: Service, userId: number) =>
  app.accounts.users.get(userId) !== undefined && blockersOf(app, userId).length === 0

/** Who shows themself to nobody can't approach others either. */
export function checkIsPublic(app: Service, userId: number): void {
  const [first] = blockersOf(app, userId)
  if (first) throw new Failure(409, first.text, first.code)
}

const hidesFrom = (app: Service, ownerId: number, readerId: number) =>
  datingStore(app).cards.get(ownerId)?.hide_from_contacts === true &&
  contactsTable(app).get(`${ownerId}:${readerId}`) !== undefined

/** The person has turned to the other one by themself. */
const hasApproached = (app: Service, from: number, to: number) =>
  ["like", "super"].includes(swipeOf(app, from, to)?.kind ?? "") ||
  datingStore(app).introTo(from, to)?.status === "pending"

/** Whether the card, with its photos, is there for this reader. */
export function maySee(app: Service, readerId: number, ownerId: number): boolean {
  // Comes before `isPublic`, so that people see their own card even while it is paused or hidden.
  if (readerId === ownerId) return true
  if (!isPublic(app, ownerId) || isBlockedBetween(app, readerId, ownerId)) return false
  // A match outweighs the checks below: its two people see each other despite incognito or hidden
  // contacts, and once it is removed neither sees the other.
  const match = datingStore(app).matchOf(readerId, ownerId)
  if (match) return !match.removed
  // They have refused the reader, or complained: whatever the reader paid for now, they would not see it.
  if (swipeOf(app, ownerId, readerId)?.final) return false
  // Asked both ways: whoever hides from their contacts doesn't see those contacts' cards either.
  if (hidesFrom(app, ownerId, readerId) || hidesFrom(app, readerId, ownerId)) return false
  // `isPublic` has passed, so there is a card. An incognito owner is shown just to people they
  // have liked or have sent a message that still waits.
  return !datingStore(app).cards.get(ownerId)!.incognito || hasApproached(app, ownerId, readerId)
}

export function checkMaySee(app: Service, readerId: number, ownerId: number): void {
  // `maySee` says yes to one's own card, so it is refused here; otherwise people could like or
  // write to themselves.
  if (readerId === ownerId || !maySee(app, readerId, ownerId)) throw notFound("Эта анкета больше не показывается")
}

const EVERYBODY: DatingPrefs = { gender: "any", age_min: 18, age_max: 99, scope: "city", goal: null }

/** Whoever hides their city can't be found by it. */
export function isNear(app: Service, userId: number, otherId: number): boolean {
  const city = cityFor(app, userId, otherId)?.toLowerCase()
  return city !== undefined && city === cityFor(app, userId, userId)?.toLowerCase()
}

/** Whether the other is whom the person looks for. Nobody has told an age yet: it shuts nobody out. */
export function isWanted(app: Service, userId: number, otherId: number): boolean {
  const { cards, people } = datingStore(app)
  const { gender, scope, goal, height_min, height_max, kids } = people.get(userId)?.prefs ?? EVERYBODY
  const [mine, theirs] = [placeOf(app, userId), placeOf(app, otherId)]
  const card = cards.get(otherId)!
  if (gender !== "any" && theirs.gender !== gender) return false
  if (goal && card.goal !== goal) return false
  if (scope !== "any") {
    // This holds for the whole country too: whoever shows this person no city is left out unless
    // the scope is `any`.
    if (!cityFor(app, userId, otherId) || mine.country !== theirs.country) return false
    if (scope === "city" && !isNear(app, userId, otherId)) return false
  }
  // The filters below work only with Plus. Saved ones stay in the preferences but shut nobody out
  // once it ends.
  if (!hasPlus(app, userId)) return true
  // An unknown height fails either bound: against a minimum of 170 it counts as 0, against a
  // maximum of 180 as 999. A bound of 0, or none, is no filter.
  if (height_min && !((card.height ?? 0) >= height_min)) return false
  if (height_max && !((card.height ?? 999) <= height_max)) return false
  return !kids || card.kids === kids
}

/** The card as this reader may see it; ask `maySee` first. */
export function cardFor(app: Service, readerId: number, ownerId: number): DatingProfile {
  const { cards, people } = datingStore(app)
  const person = personFor(app, readerId, app.accounts.users.get(ownerId)!)
  const { about, goal, interests, height, kids, smoke, alcohol } = cards.get(ownerId)!
  const liked = readerId === ownerId ? undefined : swipeOf(app, ownerId, readerId)
  // A super-like names its sender at once, a plain like only when the reader's likes are open.
  // Otherwise `liked_you` and the message stay undefined, so the card doesn't give the liker away.
  const isKnown = liked?.kind === "super" || (liked?.kind === "like" && areLikesOpen(app, people.get(readerId)!))
  return {
    about,
    goal,
    interests,
    height,
    kids,
    smoke,
    alcohol,
    user_id: ownerId,
    username: person.username,
    display_name: person.display_name,
    city: person.city,
    city_temporary: Boolean(person.city) && geoFor(app, ownerId).current_city !== "",
    photos: people.get(ownerId)!.photos.map(({ id }) => id),
    verified: false,
    premium: person.premium,
    online: person.online,
    last_active_at: person.last_seen_at ? isoTime(timeMs(person.last_seen_at)) : null,
    liked_you: isKnown ? (liked.kind === "super" ? "super" : true) : undefined,
    super_message: isKnown ? liked.message : undefined,
    gifts: shownGifts(app, ownerId),
  }
}

/** Those who wait for an answer with a like, the newest first. */
export const likesOf = (app: Service, userId: number) =>
  datingStore(app)
    .swipesTo(userId)
    .filter(({ from_id, kind, number }) => {
      if (kind === "pass" || datingStore(app).matchOf(userId, from_id)) return false
      // The person's own swipe on the sender closes the like, unless a super-like came after a
      // pass. A pass numbered 7 doesn't hide a super-like numbered 9, but a pass numbered 12 does.
      const answer = swipeOf(app, userId, from_id)
      // A super-like is paid for to be seen, also by somebody who has passed its sender before.
      if (answer && !(kind === "super" && answer.kind === "pass" && answer.number < number)) return false
      // While the sender's message waits, it stands in the list of messages, and the like would
      // show the same person twice.
      return datingStore(app).introTo(from_id, userId)?.status !== "pending" && maySee(app, userId, from_id)
    })
    .sort((a, b) => b.number - a.number)

export const waitingIntrosOf = (app: Service, userId: number) =>
  datingStore(app)
    .introsTo(userId)
    .filter(({ status, from_id }) => status === "pending" && maySee(app, userId, from_id))
    .reverse()

export const matchesOf = (app: Service, userId: number): MatchRecord[] =>
  datingStore(app)
    .matches.filter(({ people, removed }) => {
      if (removed || !people.includes(userId)) return false
      // The state of the card isn't asked here: a match stays listed when the other one pauses,
      // and `matchFor` then leaves the card out.
      return people.every((id) => app.accounts.users.get(id)) && !isBlockedBetween(app, ...people)
    })
    .reverse()

export const otherOf = ({ people }: MatchRecord, userId: number) => people[people[0] === userId ? 1 : 0]

export function matchFor(app: Service, readerId: number, match: MatchRecord): DatingMatch {
  const { id, chat_id, intro } = match
  const otherId = otherOf(match, readerId)
  return {
    id,
    chat_id,
    intro,
    peer: personOf(app, readerId, otherId),
    card: maySee(app, readerId, otherId) ? cardFor(app, readerId, otherId) : undefined,
  }
}

/** The day, and the week, in which free ones are counted. */
export const periodsOf = ({ clock }: Service) => ({
  day: clock.stamp().slice(0, 10),
  week: String(Math.floor(clock.now() / (7 * DAY))),
})

export function limitsOf(app: Service, { id, likes, supers }: DatingPerson): DatingLimits {
  // The week is a block of seven days from the clock's zero, not a calendar week: days 14 to 20
  // all give 2.
  const { day, week } = periodsOf(app)
  // With Plus `likes_left` is null, which means no limit, unlike 0. The undo in `datingDeck` reads
  // that null as the sign of Plus.
  const isPlus = hasPlus(app, id)
  // A counter from another period counts as unused, so nothing has to reset it. Were 10 a day
  // free, 4 used today would leave 6, and tomorrow there would be 10 again. Likes given with Plus
  // are counted too and may exceed the free number, hence the floor of 0.
  const left = (all: number, { of, used }: typeof likes, now: string) => Math.max(0, all - (of === now ? used : 0))
  return {
    likes_left: isPlus ? null : left(PRICES.free_likes_day, likes, day),
    free_supers_left: isPlus ? left(PRICES.premium_supers_week, supers, week) : 0,
  }
}

export function datingMe(app: Service, user: UserRecord): DatingMe {
  const person = datingPerson(app, user)
  const card = datingStore(app).cards.get(user.id)
  const { gender, city, current_city } = geoFor(app, user.id)
  const { photos, prefs, plus_until, boosted_until } = person
  const blockers = blockersOf(app, user.id)
  const { id, username, display_name, avatar } = user
  return {
    profile: card
      ? {
          ...cardFor(app, user.id, user.id),
          active: card.active,
          hide_from_contacts: card.hide_from_contacts,
          incognito: card.incognito,
          verified_at: null,
          verified_photo_id: null,
          plus: hasPlus(app, user.id),
          plus_until: isAhead(app, plus_until) ? plus_until : null,
          boosted: isAhead(app, boosted_until),
          boosted_until: isAhead(app, boosted_until) ? boosted_until : null,
          likes_unlocked: areLikesOpen(app, person),
        }
      : null,
    user: {
      id,
      username,
      display_name,
      avatar,
      gender,
      city: current_city || city,
      city_temporary: current_city !== "",
    },
    photos: photos.map(({ id }) => ({ id })),
    prices: PRICES,
    prefs,
    limits: limitsOf(app, person),
    counts: {
      likes: likesOf(app, user.id).length,
      intros: waitingIntrosOf(app, user.id).length,
      new_matches: matchesOf(app, user.id).filter(({ seen }) => !seen.includes(user.id)).length,
    },
    blockers,
    publishable: blockers.length === 0,
  }
}
