import type { Socket } from "socket.io"
import type {
  LiveInfo,
  LiveKind,
  LivePrivate,
  LivePrivateReply,
  LiveState,
  LiveTip,
} from "../../contract/broadcasts.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { give, type Held, MILLION, refund, spendHeld, take } from "../people/balances.ts"
import { sendPush } from "../people/push.ts"
import { createMediaRun, type MediaRun } from "./broadcast-run.ts"
import { OWNER_SHARE } from "./channel-records.ts"
import { announce, openChat } from "./chat-ops.ts"
import { isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { personOf } from "./chat-views.ts"
import { isMuted } from "./message-push.ts"

/** So long a host may be out of reach. */
const HOST_GRACE_MS = 30_000
const ANSWER_MS = 30_000
const MINUTE_MS = 60_000
const REACTIONS = ["❤️", "🔥", "👏", "😂", "😮", "👍"]
const OVER = "Трансляция завершена"

interface Private {
  id: number
  status: LivePrivate["status"]
  viewer: UserRecord
  /** Millionths, as all sums here. */
  price: number
  answer_until?: number
  minute_at?: number
  seconds: number
  earned: number
  paid: number
  callOff: () => void
}

interface Broadcast {
  chat_id: number
  kind: LiveKind
  title: string
  started_at: number
  host: { user_id: number; session_id: string; socket: Socket }
  /** Calls off the end that waits for a lost host. */
  comeBack?: () => void
  /** Whose connection a private ended with is told when they come back, by their id. */
  missed: Map<number, { talk: Private; reason: string }>
  run: MediaRun
  viewers: Map<Socket, number>
  tips: Map<number, number>
  private: Private | null
}

/** Money held for a minute that isn't over. It goes back when the service was restarted meanwhile. */
interface HoldRecord extends Held {
  /** Of the private. */
  id: number
  user_id: number
  chat_id: number
}

const broadcastsOf = shared(() => new Map<number, Broadcast>())
const holds = ({ state }: Service) => state.table<HoldRecord>("private_holds")

const viewersOf = ({ viewers }: Broadcast) => new Set(viewers.values())

/** The host's device and everybody who watches. */
const audience = ({ host, viewers }: Broadcast) => new Set([host.socket, ...viewers.keys()])

/** During a private only its viewer gets the picture. */
const receivers = ({ viewers, private: talk }: Broadcast) =>
  [...viewers].filter(([, userId]) => talk?.status !== "active" || talk.viewer.id === userId).map(([socket]) => socket)

function stateOf(app: Service, readerId: number, chatId: number): LiveState {
  const one = broadcastsOf(app).get(chatId)
  if (!one) return { chat_id: chatId, live: false }
  const host = personOf(app, readerId, one.host.user_id)
  return { chat_id: chatId, live: true, title: one.title, viewers: viewersOf(one).size, host }
}

function tellState(app: Service, chatId: number) {
  const chat = chatStore(app).chats.get(chatId)
  if (chat) announce(app, chat, "live:state", ({ user_id }) => stateOf(app, user_id, chatId))
}

function tellViewers(app: Service, one: Broadcast) {
  const chat = chatStore(app).chats.get(one.chat_id)
  const payload = { chat_id: one.chat_id, viewers: viewersOf(one).size }
  if (chat) announce(app, chat, "live:viewers", () => payload)
}

const privateFor = (app: Service, one: Broadcast, talk: Private, readerId: number): LivePrivate => {
  const { callOff, viewer, price, earned, paid, ...more } = talk
  const sums = { price: price / MILLION, earned: earned / MILLION, paid: paid / MILLION }
  return { ...more, ...sums, chat_id: one.chat_id, viewer: personOf(app, readerId, viewer.id) }
}

function tellPrivate(app: Service, one: Broadcast, talk: Private, action: string, reason?: string) {
  const both = new Set([talk.viewer.id, one.host.user_id])
  app.sockets.sendTo(both, "live:private", (userId) => ({
    ...{ action, reason },
    private: privateFor(app, one, talk, userId),
  }))
}

function tellMissed(app: Service, one: Broadcast, userId: number, socket: Socket) {
  const missed = one.missed.get(userId)
  if (!missed) return
  one.missed.delete(userId)
  const shown = privateFor(app, one, missed.talk, userId)
  app.sockets.send([socket], "live:private", { action: "ended", reason: missed.reason, private: shown })
}

/** Pays for the used part of the running minute, and gives the rest back. */
function settle(app: Service, one: Broadcast, talk: Private, used: number) {
  const held = holds(app).get(talk.id)
  if (!held) return
  holds(app).remove(talk.id)
  const { chat_id } = one
  const spent = Math.round(held.sum * used)
  const share = Math.round(spent * OWNER_SHARE)
  refund(app, talk.viewer.id, spendHeld(held, spent), { type: "channel_private_release", chat_id })
  if (share > 0) give(app, one.host.user_id, { sum: share, type: "payout", kind: "private", chat_id })
  talk.paid += spent
  talk.earned += share
}

function hold(app: Service, one: Broadcast, talk: Private) {
  const { price: sum, viewer } = talk
  const { chat_id } = one
  const { cashable } = take(app, viewer.id, { sum, type: "channel_private_hold", chat_id })
  holds(app).put({ id: talk.id, user_id: viewer.id, chat_id, sum, cashable })
}

function endPrivate(app: Service, one: Broadcast, reason: string) {
  const talk = one.private
  if (!talk) return
  talk.callOff()
  one.private = null
  const wasActive = talk.status === "active"
  const passed = wasActive ? app.clock.now() - talk.minute_at! : 0
  settle(app, one, talk, Math.min(1, passed / MINUTE_MS))
  talk.status = "ended"
  tellPrivate(app, one, talk, "ended", reason)
  if (!wasActive) return
  app.sockets.send(one.viewers.keys(), "live:private-state", { chat_id: one.chat_id, on: false })
  // They have missed a part: their players need a new beginning.
  const others = [...one.viewers].filter(([, userId]) => userId !== talk.viewer.id)
  for (const [socket] of others) catchUp(app, one, socket)
}

function nextMinute(app: Service, one: Broadcast, talk: Private) {
  talk.callOff = app.clock.after(MINUTE_MS, () => {
    settle(app, one, talk, 1)
    try {
      hold(app, one, talk)
    } catch {
      return endPrivate(app, one, "no_balance")
    }
    talk.seconds += MINUTE_MS / 1000
    talk.minute_at = app.clock.now()
    nextMinute(app, one, talk)
    tellPrivate(app, one, talk, "minute")
  })
}

function catchUp(app: Service, { chat_id, run }: Broadcast, socket: Socket) {
  const start = run.start()
  if (start) app.sockets.send([socket], "live:data", { chat_id, ...start })
}

function end(app: Service, one: Broadcast, reason: string) {
  const all = broadcastsOf(app)
  if (all.get(one.chat_id) !== one) return
  one.comeBack?.()
  endPrivate(app, one, reason)
  all.delete(one.chat_id)
  app.sockets.send(one.viewers.keys(), "live:ended", { chat_id: one.chat_id })
  tellState(app, one.chat_id)
}

/** Tabs share a session: slices of two recorders would spoil the stream. */
function leaveHost(app: Service, { chat_id, host }: Broadcast, next: Socket) {
  if (host.socket !== next) app.sockets.send([host.socket], "live:ended", { chat_id })
}

/** Only the device that shows itself. */
function hosted(app: Service, { data, session }: SocketCall): Broadcast | undefined {
  const one = broadcastsOf(app).get(Number(data.chat_id))
  return one?.host.session_id === session.id ? one : undefined
}

export function stopBroadcast(app: Service, call: SocketCall) {
  const one = hosted(app, call)
  if (one) end(app, one, "live_ended")
}

export function broadcasts(app: Service) {
  const { http, sockets, clock } = app
  const all = broadcastsOf(app)
  const store = chatStore(app)

  for (const held of [...holds(app).values()]) {
    refund(app, held.user_id, held, { type: "channel_private_release", chat_id: held.chat_id })
    holds(app).remove(held.id)
  }

  const watched = (chatId: unknown, user: UserRecord): Broadcast => {
    const { chat, me } = openChat(app, user.id, chatId)
    const one = all.get(chat.id)
    if (!one) throw new Failure(410, OVER)
    const isPaid = !chat.channel?.closed || isAdmin(me) || (me.sub_until ?? "") > clock.stamp()
    if (!isPaid) throw forbidden("Трансляции этого канала смотрят подписчики с оплатой")
    return one
  }

  sockets.on("live:peek", ({ user, data, socket }) => {
    const { chat } = openChat(app, user.id, data.chat_id)
    app.sockets.send([socket], "live:state", stateOf(app, user.id, chat.id))
  })

  // The host

  sockets.on("live:start", ({ user, session, socket, data }) => {
    const { chat, me } = openChat(app, user.id, data.chat_id)
    if (!isAdmin(me) || chat.type === "direct") throw forbidden()
    const before = all.get(chat.id)
    if (before && before.host.user_id !== user.id) throw badInput("В этом чате уже идёт трансляция")
    const mime = String(data.mime)
    if (!/^(audio|video)\/webm(;codecs=[\w,]+)?$/.test(mime)) throw badInput("Неизвестный формат записи")
    // After a reload their page knows nothing of the broadcast: it begins anew, for the same viewers.
    if (before) {
      before.comeBack?.()
      endPrivate(app, before, "host_lost")
      leaveHost(app, before, socket)
    }
    before?.missed.delete(user.id)
    all.set(chat.id, {
      chat_id: chat.id,
      kind: data.kind === "audio" ? "audio" : "video",
      title: String(data.title ?? "")
        .trim()
        .slice(0, 120),
      started_at: clock.now(),
      host: { user_id: user.id, session_id: session.id, socket },
      run: createMediaRun(mime),
      viewers: before?.viewers ?? new Map(),
      tips: before?.tips ?? new Map(),
      private: null,
      missed: before?.missed ?? new Map(),
    })
    tellState(app, chat.id)
    if (before) return
    for (const member of store.membersOf(chat.id)) {
      if (member.user_id === user.id || isMuted(app, member)) continue
      const body = String(data.title ?? "").trim() || "Прямой эфир"
      sendPush(app, member.user_id, () => ({ title: chat.name, body: `🔴 ${body}`, data: { chat_id: chat.id } }))
    }
  })

  sockets.on("live:resume", (call) => {
    const one = hosted(app, call)
    if (!one) return { ok: false }
    one.comeBack?.()
    one.comeBack = undefined
    leaveHost(app, one, call.socket)
    one.host.socket = call.socket
    one.run = createMediaRun(one.run.mime)
    tellMissed(app, one, call.user.id, call.socket)
    return { ok: true }
  })

  sockets.on("live:chunk", (call) => {
    const one = hosted(app, call)
    const { data } = call.data
    if (one?.host.socket !== call.socket || !Buffer.isBuffer(data) || data.length === 0) return
    const slice = one.run.add(data)
    if (slice) app.sockets.send(receivers(one), "live:data", { chat_id: one.chat_id, ...slice })
  })

  // They show themselves only as long as they may, or nobody else could.
  clock.everySecond(() => {
    for (const one of [...all.values()]) {
      const member = store.member(one.chat_id, one.host.user_id)
      if (member && isAdmin(member)) continue
      app.sockets.send([one.host.socket], "live:ended", { chat_id: one.chat_id })
      end(app, one, "live_ended")
    }
  })

  // Their viewers

  const leave = (socket: Socket) => {
    for (const one of all.values()) {
      const userId = one.viewers.get(socket)
      if (userId === undefined) continue
      one.viewers.delete(socket)
      if (one.private?.viewer.id === userId && !viewersOf(one).has(userId)) endPrivate(app, one, "viewer_left")
      tellViewers(app, one)
    }
  }

  sockets.on("live:join", ({ user, data, socket }): LiveInfo => {
    const one = watched(data.chat_id, user)
    one.viewers.set(socket, user.id)
    tellViewers(app, one)
    tellMissed(app, one, user.id, socket)
    const { kind, title, started_at, private: talk } = one
    const isShut = talk?.status === "active"
    if (!isShut || talk.viewer.id === user.id) catchUp(app, one, socket)
    const host = personOf(app, user.id, one.host.user_id)
    return { kind, title, started_at, host, viewers: viewersOf(one).size, private: isShut }
  })
  sockets.on("live:leave", ({ socket }) => leave(socket))

  sockets.onDisconnect(({ socket, user }) => {
    const talks = [...all.values()].map((one) => [one, one.private] as const)
    leave(socket)
    for (const [one, talk] of talks) {
      if (talk && !one.private) one.missed.set(user.id, { talk, reason: "viewer_left" })
      if (one.host.socket !== socket) continue
      // Nobody pays for a picture that stands still.
      if (one.private) one.missed.set(user.id, { talk: one.private, reason: "host_lost" })
      endPrivate(app, one, "host_lost")
      one.comeBack = clock.after(HOST_GRACE_MS, () => end(app, one, "host_lost"))
    }
  })

  const present = ({ data, socket }: SocketCall) => {
    const one = all.get(Number(data.chat_id))
    return one?.viewers.has(socket) ? one : undefined
  }
  sockets.on("live:comment", (call) => {
    const one = present(call)
    const text = String(call.data.text ?? "")
      .trim()
      .slice(0, 300)
    if (!one || !text) return
    const user = personOf(app, 0, call.user.id)
    app.sockets.send(audience(one), "live:comment", { chat_id: one.chat_id, user, text, at: clock.now() })
  })
  sockets.on("live:react", (call) => {
    const one = present(call)
    const emoji = String(call.data.emoji)
    if (one && REACTIONS.includes(emoji)) app.sockets.send(audience(one), "live:react", { chat_id: one.chat_id, emoji })
  })

  http.post("/api/vlm/live-tip", ({ user, body }) => {
    const one = watched(body.chat_id, user)
    const sum = Math.round(Number(body.amount) * MILLION)
    if (!(sum >= MILLION)) throw badInput("Минимум 1 USDT VLM")
    if (one.host.user_id === user.id) throw badInput("Себе донат не отправить")
    const { chat_id } = one
    take(app, user.id, { sum, type: "transfer", party_id: one.host.user_id, chat_id })
    give(app, one.host.user_id, { sum, type: "transfer", kind: "tip", party_id: user.id, chat_id })
    one.tips.set(user.id, (one.tips.get(user.id) ?? 0) + sum)
    const best = [...one.tips].sort((a, b) => b[1] - a[1])
    const tip: LiveTip = {
      chat_id,
      user: personOf(app, 0, user.id),
      amount: sum / MILLION,
      text: body.text ? String(body.text).trim().slice(0, 120) : undefined,
      at: clock.now(),
      total: best.reduce((total, [, one]) => total + one, 0) / MILLION,
      top: best.slice(0, 5).map(([id, amount]) => ({ user: personOf(app, 0, id), amount: amount / MILLION })),
    }
    app.sockets.send(audience(one), "live:tip", tip)
  })

  // Privates

  http.get("/api/channels/:id{[0-9]+}/private", ({ user, params }): LivePrivateReply => {
    const one = all.get(Number(params.id))
    const talk = one?.private
    return { private: one && talk?.viewer.id === user.id ? privateFor(app, one, talk, user.id) : null }
  })

  http.post("/api/channels/:id{[0-9]+}/private", ({ user, params, body }): LivePrivate => {
    const one = watched(params.id, user)
    const price = store.chats.get(one.chat_id)?.channel?.private_price ?? 0
    if (!price || !viewersOf(one).has(user.id)) throw badInput("Приват сейчас недоступен")
    if (one.private) throw new Failure(409, "Ведущий уже в привате")
    if (Number(body.expected_price) !== price) {
      throw new Failure(409, `Цена изменилась: ${price} USDT VLM за минуту`, "PRICE_CHANGED")
    }
    const talk: Private = {
      id: app.state.nextId("privates"),
      status: "pending",
      viewer: user,
      price: Math.round(price * MILLION),
      answer_until: clock.now() + ANSWER_MS,
      ...{ seconds: 0, earned: 0, paid: 0 },
      callOff: clock.after(ANSWER_MS, () => endPrivate(app, one, "no_answer")),
    }
    try {
      hold(app, one, talk)
    } catch (error) {
      talk.callOff()
      throw error
    }
    one.private = talk
    tellPrivate(app, one, talk, "asked")
    return privateFor(app, one, talk, user.id)
  })

  const openPrivate = (user: UserRecord, id: unknown) => {
    for (const one of all.values()) {
      const talk = one.private
      const isHost = one.host.user_id === user.id
      if (talk?.id === Number(id) && (isHost || talk.viewer.id === user.id)) return { one, talk, isHost }
    }
    throw notFound("Приват уже завершён")
  }

  http.post("/api/channel-privates/:id{[0-9]+}/answer", ({ user, params, body }): LivePrivate => {
    const { one, talk, isHost } = openPrivate(user, params.id)
    if (!isHost) throw forbidden()
    if (talk.status === "pending" && body.accept === true) {
      talk.callOff()
      Object.assign(talk, { status: "active", answer_until: undefined, minute_at: clock.now() })
      nextMinute(app, one, talk)
      tellPrivate(app, one, talk, "started")
      app.sockets.send(one.viewers.keys(), "live:private-state", { chat_id: one.chat_id, on: true })
    } else if (talk.status === "pending") {
      endPrivate(app, one, "declined")
    }
    return privateFor(app, one, talk, user.id)
  })

  http.post("/api/channel-privates/:id{[0-9]+}/end", ({ user, params }) => {
    const { one, isHost } = openPrivate(user, params.id)
    endPrivate(app, one, isHost ? "host_hung_up" : "viewer_hung_up")
  })

  const inPrivate = (call: SocketCall) => {
    const one = present(call)
    return one?.private?.status === "active" && one.private.viewer.id === call.user.id ? one : undefined
  }
  sockets.on("live:pcam", (call) => {
    const one = inPrivate(call)
    if (one) app.sockets.send([one.host.socket], "live:pcam", { chat_id: one.chat_id, on: call.data.on === true })
  })
  sockets.on("live:pchunk", (call) => {
    const one = inPrivate(call)
    const { data, first, mime } = call.data
    if (!one || !Buffer.isBuffer(data)) return
    const begin = first === true && { first: true as const, mime: String(mime) }
    app.sockets.send([one.host.socket], "live:pdata", { chat_id: one.chat_id, data, ...begin })
  })
}
