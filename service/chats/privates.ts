/*
 * Runs the paid talk between the host of a broadcast and one viewer, from the request to the last
 * payment. Each minute is paid in advance: hold takes its price from the viewer, and settle later
 * splits it into what was used and what goes back. A talk begins as pending with a timer for the
 * answer, becomes active when the host accepts, and then renews itself by nextMinute until
 * endPrivate closes it. The talk lives on the broadcast, while the held money has its own table in
 * the state. While it is active, the viewer's camera data is passed on to the host's socket.
 */
import type { Socket } from "socket.io"
import type { LivePrivate, LivePrivateReply } from "../../contract/broadcasts.ts"
import type { UserRecord } from "../base/accounts.ts"
import { MINUTE } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { checkPrice, give, type Held, MILLION, refund, spendHeld, take } from "../people/balances.ts"
import { type Broadcast, broadcastsOf, catchUp, type Private, present, viewersOf, watched } from "./broadcast-state.ts"
import { OWNER_SHARE } from "./channel-records.ts"
import { chatStore } from "./chat-store.ts"
import { personOf } from "./chat-views.ts"

/**
 * A request without an answer ends after this time, and the held minute goes back in full.
 */
const ANSWER_MS = 30_000

/** Money held for a minute that isn't over. It goes back when the service was restarted meanwhile. */
interface HoldRecord extends Held {
  /** Of the private. */
  id: number
  user_id: number
  chat_id: number
}

const holds = ({ state }: Service) => state.table<HoldRecord>("private_holds")

const privateFor = (app: Service, broadcast: Broadcast, talk: Private, readerId: number): LivePrivate => {
  // The timer function and the viewer's full record are taken out here so that they don't reach
  // the client. Sums are kept in millionths: a price of 2500000 is shown as 2.5.
  const { callOff, viewer, price, earned, paid, ...more } = talk
  const sums = { price: price / MILLION, earned: earned / MILLION, paid: paid / MILLION }
  const now = app.clock.now()
  return { ...more, ...sums, now, chat_id: broadcast.chat_id, viewer: personOf(app, readerId, viewer.id) }
}

function tellPrivate(app: Service, broadcast: Broadcast, talk: Private, action: string, reason?: string) {
  const both = new Set([talk.viewer.id, broadcast.host.user_id])
  app.sockets.sendTo(both, "live:private", (userId) => ({
    action,
    reason,
    private: privateFor(app, broadcast, talk, userId),
  }))
}

export function tellMissed(app: Service, broadcast: Broadcast, userId: number, socket: Socket) {
  // The end of a talk that this person didn't hear of. The entry is deleted before it is sent, so
  // it is told once, to the one socket given.
  const missed = broadcast.missed.get(userId)
  if (!missed) return
  broadcast.missed.delete(userId)
  const shown = privateFor(app, broadcast, missed.talk, userId)
  app.sockets.send([socket], "live:private", { action: "ended", reason: missed.reason, private: shown })
}

/** Pays for the used part of the running minute, and gives the rest back. */
function settle(app: Service, broadcast: Broadcast, talk: Private, used: number) {
  // No hold means that this minute is already settled. The row is removed before any money moves,
  // so a second call can't pay for it again.
  const held = holds(app).get(talk.id)
  if (!held) return
  holds(app).remove(talk.id)
  const { chat_id } = broadcast
  // With 1000000 held and a quarter of the minute used, 250000 is spent and the viewer gets the
  // other 750000 back. The host's share is a part of the spent sum, not of the held one.
  const spent = Math.round(held.sum * used)
  const share = Math.round(spent * OWNER_SHARE)
  refund(app, talk.viewer.id, spendHeld(held, spent), { type: "channel_private_release", chat_id })
  if (share > 0) give(app, broadcast.host.user_id, { sum: share, type: "payout", kind: "private", chat_id })
  talk.paid += spent
  talk.earned += share
}

/**
 * Throws when the money can't be taken, and then no row is written. The callers depend on that to
 * refuse or end the talk.
 */
function hold(app: Service, broadcast: Broadcast, talk: Private) {
  const { price: sum, viewer } = talk
  const { chat_id } = broadcast
  const { held } = take(app, viewer.id, { sum, type: "channel_private_hold", chat_id })
  holds(app).put({ id: talk.id, user_id: viewer.id, chat_id, ...held })
}

/**
 * The common end of a talk, whatever its reason. It also comes here after a minute that couldn't
 * be renewed; that one is already settled, so settle finds no hold and charges nothing more.
 */
export function endPrivate(app: Service, broadcast: Broadcast, reason: string) {
  const talk = broadcast.private
  if (!talk) return
  // Stops whichever timer is running, for the answer or for the minute. Clearing the broadcast
  // right after makes a repeated call do nothing.
  talk.callOff()
  broadcast.private = null
  const wasActive = talk.status === "active"
  // A talk that was never accepted has used nothing, so the whole hold goes back. An active one
  // pays by time: 15 seconds into the minute is 0.25, and a late timer can't push it above 1.
  const passed = wasActive ? app.clock.now() - talk.minute_at! : 0
  settle(app, broadcast, talk, Math.min(1, passed / MINUTE))
  talk.status = "ended"
  tellPrivate(app, broadcast, talk, "ended", reason)
  // The other viewers were told of a pause just when the talk was active, so a declined or
  // unanswered request has nothing to undo for them.
  if (!wasActive) return
  app.sockets.send(broadcast.viewers.keys(), "live:private-state", { chat_id: broadcast.chat_id, on: false })
  // The other viewers have missed a part of the stream: their players need a new beginning.
  const others = [...broadcast.viewers].filter(([, userId]) => userId !== talk.viewer.id)
  for (const [socket] of others) catchUp(app, broadcast, socket)
}

function nextMinute(app: Service, broadcast: Broadcast, talk: Private) {
  // The finished minute is paid in full before the next is held, because both use the same row.
  // The timer's own cancel function is stored anew each time, so endPrivate stops the current one.
  talk.callOff = app.clock.after(MINUTE, () => {
    settle(app, broadcast, talk, 1)
    try {
      hold(app, broadcast, talk)
    } catch {
      // Any failure to hold the next minute ends the talk under this reason.
      return endPrivate(app, broadcast, "no_balance")
    }
    talk.seconds += MINUTE / 1000
    talk.minute_at = app.clock.now()
    nextMinute(app, broadcast, talk)
    tellPrivate(app, broadcast, talk, "minute")
  })
}

/** The host of a broadcast shows themselves to one viewer alone, who pays by the minute. */
export function privates(app: Service) {
  const { http, sockets, clock } = app
  const all = broadcastsOf(app)

  // Loops over a copy, since the rows are removed from the table on the way.
  for (const held of [...holds(app).values()]) {
    refund(app, held.user_id, held, { type: "channel_private_release", chat_id: held.chat_id })
    holds(app).remove(held.id)
  }

  http.get("/api/channels/:id{[0-9]+}/private", ({ user, params }): LivePrivateReply => {
    const broadcast = all.get(Number(params.id))
    const talk = broadcast?.private
    // Answers the viewer of the talk alone; anybody else, the host included, gets null.
    return { private: broadcast && talk?.viewer.id === user.id ? privateFor(app, broadcast, talk, user.id) : null }
  })

  http.post("/api/channels/:id{[0-9]+}/private", ({ user, params, body }): LivePrivate => {
    const broadcast = watched(app, user, params.id)
    const price = chatStore(app).chats.get(broadcast.chat_id)?.channel?.private_price ?? 0
    // Requires a price above zero and that the person is watching at this moment.
    if (!price || !viewersOf(broadcast).has(user.id)) throw badInput("Приват сейчас недоступен")
    if (broadcast.private) throw new Failure(409, "Ведущий уже в привате")
    checkPrice(Math.round(price * MILLION), body.expected_price, "Цена минуты изменилась:")
    const talk: Private = {
      id: app.state.nextId("privates"),
      status: "pending",
      viewer: user,
      price: Math.round(price * MILLION),
      answer_until: clock.now() + ANSWER_MS,
      seconds: 0,
      earned: 0,
      paid: 0,
      callOff: clock.after(ANSWER_MS, () => endPrivate(app, broadcast, "no_answer")),
    }
    // If the money can't be held, the timer made above must be called off. It would otherwise fire
    // later and end whatever private the broadcast has by then, even somebody else's.
    try {
      hold(app, broadcast, talk)
    } catch (error) {
      talk.callOff()
      throw error
    }
    // Set after the hold has succeeded, so a private on the broadcast starts out with its first
    // minute covered.
    broadcast.private = talk
    tellPrivate(app, broadcast, talk, "asked")
    return privateFor(app, broadcast, talk, user.id)
  })

  // Finds a running talk for its host or viewer. Others get the same "not found" as for a talk
  // that has ended.
  const openPrivate = (user: UserRecord, id: unknown) => {
    for (const broadcast of all.values()) {
      const talk = broadcast.private
      const isHost = broadcast.host.user_id === user.id
      if (talk?.id === Number(id) && (isHost || talk.viewer.id === user.id)) return { broadcast, talk, isHost }
    }
    throw notFound("Приват уже завершён")
  }

  http.post("/api/channel-privates/:id{[0-9]+}/answer", ({ user, params, body }): LivePrivate => {
    const { broadcast, talk, isHost } = openPrivate(user, params.id)
    if (!isHost) throw forbidden()
    // An answer counts once: when the talk is already active, a second one changes nothing and
    // just returns its state.
    if (talk.status === "pending" && body.accept === true) {
      // The timer for the answer has to go before nextMinute overwrites its cancel function, or it
      // would end the accepted talk as unanswered. The start of the minute is set here too, since
      // endPrivate measures from it.
      talk.callOff()
      Object.assign(talk, { status: "active", answer_until: undefined, minute_at: clock.now() })
      nextMinute(app, broadcast, talk)
      tellPrivate(app, broadcast, talk, "started")
      app.sockets.send(broadcast.viewers.keys(), "live:private-state", { chat_id: broadcast.chat_id, on: true })
    } else if (talk.status === "pending") {
      endPrivate(app, broadcast, "declined")
    }
    return privateFor(app, broadcast, talk, user.id)
  })

  http.post("/api/channel-privates/:id{[0-9]+}/end", ({ user, params }) => {
    const { broadcast, isHost } = openPrivate(user, params.id)
    endPrivate(app, broadcast, isHost ? "host_hung_up" : "viewer_hung_up")
  })

  // Lets through the paying viewer while the talk is active. For the host, other viewers or a
  // pending request the result is undefined, and the two handlers below then drop the event
  // without an error.
  const inPrivate = (call: SocketCall) => {
    const broadcast = present(app, call)
    return broadcast?.private?.status === "active" && broadcast.private.viewer.id === call.user.id
      ? broadcast
      : undefined
  }
  sockets.on("live:pcam", (call) => {
    const broadcast = inPrivate(call)
    if (broadcast)
      app.sockets.send([broadcast.host.socket], "live:pcam", { chat_id: broadcast.chat_id, on: call.data.on === true })
  })
  sockets.on("live:pchunk", (call) => {
    const broadcast = inPrivate(call)
    const { data, first, mime } = call.data
    if (!broadcast || !Buffer.isBuffer(data)) return
    // The first chunk also carries its mime type. For later ones this is false, and spreading
    // false adds no fields.
    const begin = first === true && { first: true as const, mime: String(mime) }
    app.sockets.send([broadcast.host.socket], "live:pdata", { chat_id: broadcast.chat_id, data, ...begin })
  })
}
