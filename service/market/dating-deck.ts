/*
 * Serves the deck of cards and takes people's answers to it: swipes, undone passes and complaints.
 * The deck holds those whom the person hasn't answered yet, where each side fits the other's
 * wishes. A like is checked, paid for, stored and, if the other one has liked too, turned into a
 * match by `makeMatch`. A payment that touches a counter puts a new record into `datingStore`, so
 * the limits are read again for the reply.
 */
import type { DatingDeck, DatingReportReason, DatingSwipeReply, DatingUndoReply } from "../../contract/dating.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, take } from "../people/balances.ts"
import {
  cardFor,
  checkIsPublic,
  checkMaySee,
  isNear,
  isPublic,
  isWanted,
  limitsOf,
  matchFor,
  maySee,
  periodsOf,
} from "./dating-cards.ts"
import { makeMatch, refuse } from "./dating-intros.ts"
import { type DatingPerson, datingPerson, datingStore, isAhead, priceOf, putSwipe, swipeOf } from "./dating-records.ts"

const BATCH = 10
const REASONS: DatingReportReason[] = ["spam", "scam", "fake", "underage", "nudity", "harassment", "other"]

/** Shows people to each other. */
export function datingDeck(app: Service) {
  const { http, clock, sockets } = app
  const { cards, people, swipesFrom, swipes, matchOf, introTo, complaints } = datingStore(app)

  const isFree = (userId: number, otherId: number) => {
    if (userId === otherId || swipeOf(app, userId, otherId) || matchOf(userId, otherId)) return false
    // A first message waits for their answer, or has got it.
    if (!["expired", undefined].includes(introTo(userId, otherId)?.status)) return false
    if (introTo(otherId, userId)?.status === "pending" || !maySee(app, userId, otherId)) return false
    return isWanted(app, userId, otherId) && isWanted(app, otherId, userId)
  }
  const rankFor = (userId: number, otherId: number): number => {
    // Lower comes first: 0 for whoever has super-liked this person, 1 for a boosted card from the
    // same city, 2 for the rest.
    if (swipeOf(app, otherId, userId)?.kind === "super") return 0
    return isAhead(app, people.get(otherId)?.boosted_until) && isNear(app, userId, otherId) ? 1 : 2
  }

  http.get("/api/dating/deck", ({ user, query }): DatingDeck => {
    const person = datingPerson(app, user)
    const excluded = new Set((query.exclude ?? "").split(",").map(Number))
    // Somebody who isn't public gets an empty deck with their limits, not an error; only a like is
    // refused by `checkIsPublic`.
    const free = isPublic(app, user.id)
      ? [...cards.values()].map(({ id }) => id).filter((id) => !excluded.has(id) && isFree(user.id, id))
      : []
    // The newest first.
    const ranked = free.reverse().sort((a, b) => rankFor(user.id, a) - rankFor(user.id, b))
    return { cards: ranked.slice(0, BATCH).map((id) => cardFor(app, user.id, id)), limits: limitsOf(app, person) }
  })

  const payLike = (person: DatingPerson) => {
    // With Plus this is null, so nothing stops the like, but it is still counted below. A counter
    // left from another day starts again at 1.
    const { likes_left } = limitsOf(app, person)
    if (likes_left === 0) throw new Failure(409, "Лайки на сегодня закончились", "LIKE_LIMIT")
    const { day } = periodsOf(app)
    people.put({ ...person, likes: { of: day, used: person.likes.of === day ? person.likes.used + 1 : 1 } })
  }
  const paySuper = (person: DatingPerson, expected: unknown) => {
    const { week } = periodsOf(app)
    // Free ones go first. Otherwise the price the client expects is checked before coins are
    // taken. A throw here leaves no swipe behind, since `putSwipe` comes after the payment.
    if (limitsOf(app, person).free_supers_left > 0) {
      people.put({ ...person, supers: { of: week, used: person.supers.of === week ? person.supers.used + 1 : 1 } })
      return
    }
    checkPrice(priceOf("superlike"), expected, "Суперлайк теперь стоит")
    take(app, person.id, { sum: priceOf("superlike"), type: "charge", note: "Знакомства: суперлайк" })
  }

  http.post("/api/dating/swipe", ({ user, session, body }): DatingSwipeReply => {
    const person = datingPerson(app, user)
    const to = Number(body.to)
    const { kind } = body
    const message = kind === "super" ? textOf(body.message, "сообщение", 200, false) || undefined : undefined
    // Reads the record again, because `payLike` and `paySuper` may have put a new one while
    // `person` still has the old counters.
    const answer = (match?: DatingSwipeReply["match"]) => ({ limits: limitsOf(app, people.get(user.id)!), match })

    // The first answer may have been lost.
    const match = matchOf(user.id, to)
    if (match && !match.removed) return answer(matchFor(app, user.id, match))
    // A final refusal isn't replaced by the plain pass below, since that one could be undone.
    const before = swipeOf(app, user.id, to)
    if (kind === "pass") {
      // Also when that person has gone meanwhile: the card has to leave the screen.
      if (cards.get(to) && !before?.final) putSwipe(app, user.id, to, { kind })
      return answer()
    }
    if (kind !== "like" && kind !== "super") throw badInput("Неизвестное действие")
    checkIsPublic(app, user.id)
    checkMaySee(app, user.id, to)
    // Nothing is charged for the same answer twice, or for a like after a super-like, which would
    // only weaken it. A super-like after a like goes on and is paid for.
    if (before?.kind === "super" || before?.kind === kind) return answer()

    if (kind === "super") paySuper(person, body.expected_price)
    else payLike(person)
    putSwipe(app, user.id, to, { kind, message })
    const isLiked = ["like", "super"].includes(swipeOf(app, to, user.id)?.kind ?? "")
    if (isLiked) return answer(makeMatch(app, [user.id, to], session))
    // The event is empty: who it was is left to the list of likes, which may blur the sender.
    sockets.sendTo(to, "dating:like", () => ({}))
    return answer()
  })

  http.post("/api/dating/undo", ({ user }): DatingUndoReply => {
    datingPerson(app, user)
    if (limitsOf(app, people.get(user.id)!).likes_left !== null) {
      throw new Failure(403, "Вернуть пропущенного можно в «Знакомства+»", "PLUS_REQUIRED")
    }
    const passes = swipesFrom(user.id).filter(({ kind, final }) => kind === "pass" && !final)
    const last = passes.sort((a, b) => b.number - a.number)[0]
    if (!last) return {}
    swipes.remove(last.id)
    // The pass is gone either way; the card comes back only if the person may still see it.
    return maySee(app, user.id, last.to_id) ? { card: cardFor(app, user.id, last.to_id) } : {}
  })

  http.post("/api/dating/report", ({ user, body }) => {
    datingPerson(app, user)
    const about = Number(body.user_id)
    const reason = REASONS.find((known) => known === body.reason)
    if (!reason) throw badInput("Выберите причину")
    const note = textOf(body.note, "комментарий", 500, false)
    if (!cards.get(about) || about === user.id) throw notFound("Анкеты уже нет")
    // There is one record for each pair of people: complaining again replaces the former complaint
    // and renews its time, so `COMPLAINTS` counts people, not requests.
    complaints.put({ id: `${user.id}:${about}`, user_id: about, reason, note, at: clock.now() })
    refuse(app, user.id, about)
  })
}
