import type { ServerTime } from "../../contract/common.ts"
import type {
  DatingFacts,
  DatingPrefs,
  DatingReportReason,
  DatingSwipe,
  DatingSwitches,
} from "../../contract/dating.ts"
import type { UserRecord } from "../base/accounts.ts"
import { Failure } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { type Held, MILLION } from "../people/balances.ts"

/** Whole units of the currency. */
export const PRICES = {
  superlike: 1,
  intro: 2,
  boost: 3,
  boost_minutes: 30,
  likes_unlock: 1.5,
  plus: 6,
  plus_days: 30,
  free_likes_day: 30,
  premium_supers_week: 3,
}
export const priceOf = (name: "superlike" | "intro" | "boost" | "likes_unlock" | "plus") => PRICES[name] * MILLION

export interface DatingCard extends DatingFacts, DatingSwitches {
  /** The user's id. */
  id: number
}

/** What stays when the card goes, but for photos and preferences. */
export interface DatingPerson {
  /** The user's id. */
  id: number
  photos: { id: string; file: string }[]
  prefs: DatingPrefs | null
  plus_until: ServerTime | null
  boosted_until: ServerTime | null
  likes_until: ServerTime | null
  /** How many of the free ones were used, and in which day or week. */
  likes: { of: string; used: number }
  supers: { of: string; used: number }
}

interface Swipe extends Pick<DatingSwipe, "kind" | "message"> {
  /** "<from>:<to>" */
  id: string
  from_id: number
  to_id: number
  /** Rises with each swipe. */
  number: number
  at: ServerTime
  /** Never taken back: a complaint, or a refusal. */
  final?: boolean
}

export interface MatchRecord {
  id: number
  people: [number, number]
  intro?: { text: string }
  chat_id?: number
  /** Who has seen it in their list. */
  seen: number[]
  removed?: boolean
}

export interface IntroRecord {
  id: number
  from_id: number
  to_id: number
  text: string
  status: "pending" | "accepted" | "declined" | "expired"
  held: Held
  /** Of the sender's history. */
  entry_id: number
  /** Milliseconds. */
  until: number
}

interface Complaint {
  /** "<by>:<about>" */
  id: string
  user_id: number
  reason: DatingReportReason
  note: string
  /** Milliseconds. */
  at: number
}

const pairOf = (userId: number, otherId: number) => `${Math.min(userId, otherId)}:${Math.max(userId, otherId)}`

export const datingStore = shared(({ state }) => {
  const swipes = state.table<Swipe>("dating_swipes")
  const matches = state.table<MatchRecord>("dating_matches")
  const intros = state.table<IntroRecord>("dating_intros")
  const complaints = state.table<Complaint>("dating_complaints")
  const matchesOfPair = matches.index(({ people }) => pairOf(...people))
  const introsFrom = intros.index(({ from_id }) => from_id)
  return {
    cards: state.table<DatingCard>("dating_cards"),
    people: state.table<DatingPerson>("dating_people"),
    swipes,
    swipesFrom: swipes.index(({ from_id }) => from_id),
    swipesTo: swipes.index(({ to_id }) => to_id),
    matches,
    matchOf: (userId: number, otherId: number): MatchRecord | undefined => matchesOfPair(pairOf(userId, otherId))[0],
    intros,
    introsFrom,
    introsTo: intros.index(({ to_id }) => to_id),
    /** The newest one. */
    introTo: (from: number, to: number) => introsFrom(from).findLast(({ to_id }) => to_id === to),
    complaints,
    complaintsAbout: complaints.index(({ user_id }) => user_id),
  }
})

export const swipeOf = (app: Service, from: number, to: number) => datingStore(app).swipes.get(`${from}:${to}`)

export function putSwipe(
  app: Service,
  from_id: number,
  to_id: number,
  swipe: Pick<Swipe, "kind" | "message" | "final">,
): void {
  const number = app.state.nextId("dating_swipes")
  const at = app.clock.stamp()
  datingStore(app).swipes.put({ id: `${from_id}:${to_id}`, from_id, to_id, number, at, ...swipe })
}

/** Somebody in the dating section, which is for adults. */
export function datingPerson(app: Service, user: UserRecord): DatingPerson {
  if (!user.adult) throw new Failure(403, "Подтвердите, что вам есть 18 лет", "ADULT_CONFIRM")
  const { people } = datingStore(app)
  return (
    people.get(user.id) ??
    people.put({
      id: user.id,
      photos: [],
      prefs: null,
      plus_until: null,
      boosted_until: null,
      likes_until: null,
      likes: { of: "", used: 0 },
      supers: { of: "", used: 0 },
    })
  )
}

export const isAhead = ({ clock }: Service, until: ServerTime | null | undefined) => (until ?? "") > clock.stamp()

/** Bought, or with Premium. */
export function hasPlus(app: Service, userId: number): boolean {
  const user = app.accounts.users.get(userId)
  return (user && app.accounts.isPremium(user)) || isAhead(app, datingStore(app).people.get(userId)?.plus_until)
}

export const areLikesOpen = (app: Service, { id, likes_until }: DatingPerson) =>
  hasPlus(app, id) || isAhead(app, likes_until)
