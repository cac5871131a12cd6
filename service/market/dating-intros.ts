/*
 * Lets a person write first to somebody they have no match with, for coins put aside until there
 * is an answer. A message starts as pending and leaves that state once: accepting it makes a match
 * and settles the coins, while a refusal, the end of the wait or the loss of either side ends it
 * through `giveBack`. `makeMatch` and `refuse` also serve swipes and complaints, so they first
 * close whatever still waits between the two.
 */
import type { DatingAnswerReply, DatingIntroReply, DatingMatch } from "../../contract/dating.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { balanceEntries, checkPrice, MILLION, refund, take } from "../people/balances.ts"
import { isBlockedBetween } from "../people/blocks.ts"
import { checkIsPublic, checkMaySee, matchFor } from "./dating-cards.ts"
import { datingPerson, datingStore, type IntroRecord, type MatchRecord, priceOf, putSwipe } from "./dating-records.ts"

const WAIT_MS = 7 * DAY

/** Links, cards, and the usual ways to ask for money. */
const SCAM =
  /https?:|www\.|\bt\.me\b|[\p{L}\d-]+\.(ru|com|net|org|me|рф|io|site|online)(?![\p{L}\d])|\d{4}[ -]?\d{4}[ -]?\d{4}[ -]?\d{4}|(скин|перевед|пришл|займ|одолж|отправ)\p{L}* (мне )?(на карт|денег|деньг|руб|\d{3})|нужны деньги/iu

/** For the history: whom the coins were put aside for. */
const noteOf = ({ accounts }: Service, to: number) => `Кому: ${accounts.users.get(to)?.display_name ?? "пользователь"}`

/**
 * Call it for a pending message only: it doesn't look at the status itself, and a second call
 * would refund the same coins again. If the sender's account is gone, just the status changes.
 */
function giveBack(app: Service, intro: IntroRecord, status: "declined" | "expired"): void {
  datingStore(app).intros.put({ ...intro, status })
  if (app.accounts.users.get(intro.from_id)) {
    const { from_id, to_id, held } = intro
    refund(app, from_id, held, { type: "dating_intro_refund", party_id: to_id, note: noteOf(app, to_id) })
  }
}

/** The money of messages that nobody will answer any more. */
export function giveBackIntros(app: Service): void {
  const { intros, cards } = datingStore(app)
  for (const intro of intros.values()) {
    const { status, until, from_id, to_id } = intro
    if (status !== "pending") continue
    // A paused card is still a card, so pausing doesn't end the wait; a deleted card or account,
    // or a block between the two, does.
    const areThere = [from_id, to_id].every((id) => cards.get(id) && app.accounts.users.get(id))
    const isThere = areThere && !isBlockedBetween(app, from_id, to_id)
    if (!isThere || until <= app.clock.now()) giveBack(app, intro, "expired")
  }
}

/** The other side learns of it by an event; `session` is the device that gets it as its answer. */
export function makeMatch(
  app: Service,
  people: [by: number, other: number],
  session: { id: string },
  intro?: { text: string },
): DatingMatch {
  const { matches, introTo } = datingStore(app)
  const [by, other] = people
  // A match makes waiting messages needless in both directions, so their coins go back. Whoever
  // accepts a message has to mark it accepted before coming here, or it would be refunded too.
  for (const waiting of [introTo(by, other), introTo(other, by)]) {
    if (waiting?.status === "pending") giveBack(app, waiting, "expired")
  }
  const match = matches.put({ id: app.state.nextId("dating_matches"), people, intro, seen: [] })
  tellMatch(app, match, by, session)
  return matchFor(app, by, match)
}

/** `linked`: the match is no news to them. To the person's own other devices it never is. */
export function tellMatch(app: Service, match: MatchRecord, by: number, session: { id: string }, linked = false) {
  // The view is built for each receiver, since the peer and the card differ. Only the device that
  // made the request is left out, as it has the match in its reply.
  app.sockets.sendTo(
    match.people,
    "dating:match",
    (id) => ({ ...matchFor(app, id, match), linked: linked || id === by }),
    {
      exceptSession: session.id,
    },
  )
}

/** A refusal, or a complaint. */
export function refuse(app: Service, userId: number, otherId: number): void {
  const { introTo } = datingStore(app)
  // Both directions are settled: the message to the refusing person counts as declined, their own
  // as expired. The final pass then keeps the other one from seeing their card and can't be
  // undone.
  const [theirs, own] = [introTo(otherId, userId), introTo(userId, otherId)]
  if (theirs?.status === "pending") giveBack(app, theirs, "declined")
  // The other one no longer sees it.
  if (own?.status === "pending") giveBack(app, own, "expired")
  putSwipe(app, userId, otherId, { kind: "pass", final: true })
}

/** Messages to people whom one has no match with: paid when they are answered. */
export function datingIntros(app: Service) {
  const { http, state, clock, sockets } = app
  const { intros, introTo, matchOf } = datingStore(app)

  clock.everySecond(() => giveBackIntros(app))

  http.post(
    "/api/dating/intro",
    ({ user, body }): DatingIntroReply => {
      datingPerson(app, user)
      const to = Number(body.to)
      const text = textOf(body.text, "сообщение", 300)
      if (text.length < 2) throw badInput("Напишите сообщение")
      // For example, "пришли мне 500" is refused: a listed verb stem with its ending, the optional
      // word, then three digits. The pattern has no `g` flag, so `test` keeps no position from one
      // message to the next.
      if (SCAM.test(text)) throw new Failure(400, "Ссылки и просьбы о деньгах не отправляются", "SCAM_FILTER")
      checkIsPublic(app, user.id)
      checkMaySee(app, user.id, to)
      if (matchOf(user.id, to)) throw new Failure(409, "У вас уже матч — напишите в чат")
      if (introTo(user.id, to)?.status === "pending") throw new Failure(409, "Ваше сообщение уже ждёт ответа")
      if (introTo(to, user.id)?.status === "pending") {
        throw new Failure(409, "Этот человек уже написал вам — ответьте в «Лайках»")
      }
      const sum = priceOf("intro")
      checkPrice(sum, body.expected_price)
      // Both results are kept in the record: `held` is what a refund gives back, and the entry's
      // id lets accepting find the line in the history.
      const { held, entry } = take(app, user.id, {
        sum,
        type: "dating_intro_hold",
        party_id: to,
        note: noteOf(app, to),
      })
      intros.put({
        id: state.nextId("dating_intros"),
        from_id: user.id,
        to_id: to,
        text,
        status: "pending",
        held,
        entry_id: entry.id,
        until: clock.now() + WAIT_MS,
      })
      sockets.sendTo(to, "dating:intro", () => ({}))
      // Balances count in units MILLION times smaller than the amount in the reply.
      return { amount: sum / MILLION }
    },
    { hasEnded: (_, { user, body }) => ["declined", "expired"].includes(introTo(user.id, Number(body.to))!.status) },
  )

  const openIntro = (userId: number, id: unknown): IntroRecord => {
    // Runs the clean-up first, as the wait may have ended since the last tick; the message is read
    // only afterwards, so its status is current.
    giveBackIntros(app)
    const intro = intros.get(Number(id))
    // One comparison covers both a missing message and one addressed to somebody else, and both
    // get the same reply.
    if (intro?.to_id !== userId) throw notFound("Сообщения уже нет")
    return intro
  }
  const over = () => new Failure(409, "Сообщение уже не ждёт ответа")

  http.post("/api/dating/intros/:id{[0-9]+}/accept", ({ user, session, params }): DatingAnswerReply => {
    const intro = openIntro(user.id, params.id)
    const known = matchOf(user.id, intro.from_id)
    // A repeated request gets the match it made before, with no second match and no second event.
    if (intro.status === "accepted" && known && !known.removed) return { match: matchFor(app, user.id, known) }
    if (intro.status !== "pending") throw over()
    // Has to come before `makeMatch`, which refunds messages that are still pending.
    intros.put({ ...intro, status: "accepted" })
    // It was taken already; the history tells now what for.
    balanceEntries(app).put({ ...balanceEntries(app).get(intro.entry_id)!, type: "dating_intro_settle" })
    sockets.sendTo(intro.from_id, "vlm:updated", () => ({ reason: "dating_intro_settle" }))
    return { match: makeMatch(app, [user.id, intro.from_id], session, { text: intro.text }) }
  })

  http.post("/api/dating/intros/:id{[0-9]+}/decline", ({ user, params }): DatingAnswerReply => {
    const intro = openIntro(user.id, params.id)
    // Declining again, or after the wait has ended, changes nothing and succeeds; only an accepted
    // message is an error.
    if (intro.status === "pending") refuse(app, user.id, intro.from_id)
    else if (intro.status === "accepted") throw over()
    return {}
  })
}
