import type { Priced, ServerTime } from "./common.ts"
import type { Gender } from "./profile.ts"
import type { User } from "./user.ts"

// Sums are in whole units of the currency.

export type DatingGoal = "relationship" | "chat" | "meet" | "friends"
export type DatingKids = "none" | "have" | "want" | "no_want"
export type DatingHabit = "no" | "sometimes" | "yes"

/** What somebody writes about themself, and PUT "/api/dating/me" */
export interface DatingFacts {
  about: string
  goal: DatingGoal | null
  interests: string[]
  /** Centimetres. */
  height: number | null
  kids: DatingKids | null
  smoke: DatingHabit | null
  alcohol: DatingHabit | null
}

/** PUT "/api/dating/me" takes one of them alone, too. */
export interface DatingSwitches {
  /** False while the card is paused. */
  active: boolean
  hide_from_contacts: boolean
  incognito: boolean
}

/** Somebody's card, as the reader may see it. */
export interface DatingProfile extends Partial<DatingFacts> {
  user_id: number
  username?: string
  display_name?: string
  age?: number
  city?: string | null
  /** Where they are only for some time. */
  city_temporary?: boolean
  /** Ids, the main photo first. */
  photos: string[]
  /** The person has shown their face to the camera, and it is the one on a photo. */
  verified?: boolean
  verified_photo?: string
  premium?: boolean
  online?: boolean
  /** In ISO form. */
  last_active_at?: string | null
  liked_you?: "super" | boolean
  /** What came with their super-like. */
  super_message?: string
  gifts?: { id: number; emoji: string; title: string }[]
  /** Somebody who likes the reader and stays unknown until the likes are open: nothing of this card is theirs. */
  blurred?: boolean
}

/** What only the card's owner knows of it. */
export interface OwnDatingProfile extends DatingProfile, DatingSwitches {
  verified_at?: ServerTime | null
  verified_photo_id?: string | null
  /** "Знакомства+" */
  plus: boolean
  /** Paid up to then; Premium brings it without a payment. */
  plus_until: ServerTime | null
  boosted: boolean
  boosted_until: ServerTime | null
  likes_unlocked: boolean
}

export interface DatingPrefs {
  gender: "f" | "m" | "any"
  age_min: number
  age_max: number
  scope: "city" | "country" | "any"
  goal: DatingGoal | null
  /** Only with "Знакомства+". */
  height_min?: number | null
  height_max?: number | null
  kids?: DatingKids | null
}

export interface DatingLimits {
  /** Likes of today; null: as many as they like. */
  likes_left: number | null
  free_supers_left: number
}

export interface DatingPrices {
  superlike: number
  intro: number
  boost: number
  boost_minutes: number
  likes_unlock: number
  plus: number
  plus_days: number
  free_likes_day: number
  premium_supers_week: number
}

/** GET "/api/dating/me", and the answer to every change of it. */
export interface DatingMe {
  /** Null without a card. */
  profile: OwnDatingProfile | null
  /** What the card takes from the profile. */
  user: Pick<User, "id" | "display_name" | "username" | "avatar"> & {
    age?: number
    gender: Gender | null
    city: string
    city_temporary: boolean
  }
  photos: { id: string }[]
  prices: DatingPrices
  prefs: DatingPrefs | null
  limits?: DatingLimits
  counts?: { likes: number; intros: number; new_matches: number }
  /** Why the card is not shown. */
  blockers: { code: string; text: string }[]
  publishable: boolean
  /** The confirmed photo is no longer the main one. */
  verification_dropped?: boolean
}

/** POST "/api/dating/photos" */
export interface DatingPhotoReply {
  me: DatingMe
}

/** GET "/api/dating/deck?exclude=…" */
export interface DatingDeck {
  cards: DatingProfile[]
  limits: DatingLimits
}

export interface DatingMatch {
  id: number
  peer: User
  /** Missing while they don't show it. */
  card?: DatingProfile
  chat_id?: number
  /** The message that it began with. */
  intro?: { text: string }
}

/** POST "/api/dating/swipe" */
export interface DatingSwipe extends Priced {
  to: number
  kind: "like" | "pass" | "super"
  /** With a super-like. */
  message?: string
}

export interface DatingSwipeReply {
  limits?: DatingLimits
  match?: DatingMatch
}

/** POST "/api/dating/intro" */
export interface DatingIntroReply {
  /** Frozen until there is an answer. */
  amount: number
}

/** POST "/api/dating/undo": nobody when there is nobody to bring back. */
export interface DatingUndoReply {
  card?: DatingProfile
}

export type DatingReportReason = "spam" | "scam" | "fake" | "underage" | "nudity" | "harassment" | "other"

export interface DatingLike extends DatingProfile {
  kind: "like" | "super"
  at: ServerTime
}

/** A paid first message. */
export interface DatingIntro {
  id: number
  from: DatingProfile
  text: string
}

export interface SentDatingIntro {
  id: number
  to_name: string
  status: "pending" | "accepted" | "declined" | "expired"
  amount: number
}

/** GET "/api/dating/likes" */
export interface DatingLikesReply {
  intros: DatingIntro[]
  likes: DatingLike[]
  count: number
  unlocked: boolean
  /** The price of a day with open likes. */
  price: number
  sent_intros: SentDatingIntro[]
}

/** POST "/api/dating/intros/<id>/accept" and "…/decline" */
export interface DatingAnswerReply {
  match?: DatingMatch
}

/** GET "/api/dating/matches" */
export interface DatingMatchesReply {
  matches: DatingMatch[]
}

export interface DatingEvents {
  /** `linked`: it was known before, and has its chat now. */
  "dating:match": DatingMatch & { linked?: boolean }
  "dating:like": Record<string, never>
  "dating:intro": Record<string, never>
}
