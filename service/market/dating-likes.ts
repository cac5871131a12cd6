/*
 * Shows who has liked or written to a person and lists their matches, which can be tied to a chat
 * or ended from here. What may be seen is decided by the filters of `dating-cards.ts`; this code
 * adds the blurring of likes that aren't unlocked, and the marks of who has seen a match.
 */
import type { DatingLike, DatingLikesReply, DatingMatch, DatingMatchesReply } from "../../contract/dating.ts"
import { Failure, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { chatStore } from "../chats/chat-store.ts"
import { personOf } from "../chats/chat-views.ts"
import { MILLION } from "../people/balances.ts"
import { cardFor, likesOf, matchesOf, matchFor, waitingIntrosOf } from "./dating-cards.ts"
import { tellMatch } from "./dating-intros.ts"
import { areLikesOpen, datingPerson, datingStore, type MatchRecord, PRICES } from "./dating-records.ts"

/** Who has turned to the person, and what came of it. */
export function datingLikes(app: Service) {
  const { http } = app
  const { introsFrom, matches } = datingStore(app)

  http.get("/api/dating/likes", ({ user }): DatingLikesReply => {
    const unlocked = areLikesOpen(app, datingPerson(app, user))
    const likes = likesOf(app, user.id).map(({ from_id, kind, number, at }): DatingLike => {
      // Of a super-like the sender has paid for being seen.
      if (unlocked || kind === "super") return { ...cardFor(app, user.id, from_id), kind: kind as "like", at }
      // Nothing here points to the sender: a swipe numbered 42 gives the id -42 and the photo
      // `drawn-42`. The kind can only be a plain like at this point.
      return { user_id: -number, photos: [`drawn-${number}`], blurred: true, kind: "like", at }
    })
    const sent = introsFrom(user.id).reverse()
    return {
      intros: waitingIntrosOf(app, user.id).map(({ id, from_id, text }) => {
        return { id, text, from: cardFor(app, user.id, from_id) }
      }),
      likes,
      count: likes.length,
      unlocked,
      price: PRICES.likes_unlock,
      sent_intros: sent.map(({ id, to_id, status, held }) => {
        return { id, status, to_name: personOf(app, user.id, to_id).display_name, amount: held.sum / MILLION }
      }),
    }
  })

  // Gives back the record to go on with, and writes only the first time.
  const see = (match: MatchRecord, userId: number) =>
    match.seen.includes(userId) ? match : matches.put({ ...match, seen: [...match.seen, userId] })

  http.get("/api/dating/matches", ({ user }): DatingMatchesReply => {
    datingPerson(app, user)
    // Reading the list marks its matches as seen, which takes them out of `new_matches` in
    // `datingMe`.
    return { matches: matchesOf(app, user.id).map((match) => matchFor(app, user.id, see(match, user.id))) }
  })

  http.post("/api/dating/matches/:id{[0-9]+}/chat", ({ user, session, params }): DatingMatch => {
    const match = matchesOf(app, user.id).find(({ id }) => id === Number(params.id))
    if (!match) throw notFound("Этого матча больше нет")
    // Whatever chat was named: another would show up in a stranger's list.
    const chat = chatStore(app).between(...match.people)
    if (!chat) throw new Failure(409, "Чата ещё нет — попробуйте ещё раз")
    // A repeated request ends here, so the event below isn't sent twice for one chat.
    if (match.chat_id === chat.id) return matchFor(app, user.id, match)
    const linked = matches.put({ ...see(match, user.id), chat_id: chat.id })
    tellMatch(app, linked, user.id, session, true)
    return matchFor(app, user.id, linked)
  })

  http.post("/api/dating/matches/:id{[0-9]+}/unmatch", ({ user, params }) => {
    // Looked up directly and not through `matchesOf`, so it also works after a block and when
    // repeated. The record stays with its mark, because `maySee` needs it to keep the two apart.
    const match = matches.get(Number(params.id))
    if (!match?.people.includes(user.id)) throw notFound("Этого матча больше нет")
    matches.put({ ...match, removed: true })
  })
}
