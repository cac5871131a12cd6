/*
 * Runs live broadcasts in chats: who is on air, who watches, and what passes between them. Each
 * broadcast stands under its chat's id in the map of broadcastsOf, so a chat has one at most. The
 * host's slices go through its run to the receivers, while changes of state are announced to the
 * whole chat. A host whose connection drops keeps the place for a grace time, and comeBack holds
 * the way to call off the end that waits. Whatever finishes a broadcast goes through end(), but a
 * restart by the same host puts a new record in place of the old.
 */
import type { Socket } from "socket.io"
import type { LiveInfo, LiveState, LiveTip } from "../../contract/broadcasts.ts"
import { badInput, forbidden } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { confirmSum, give, MILLION, readAmount, take } from "../people/balances.ts"
import { sendPush } from "../people/push.ts"
import { createMediaRun } from "./broadcast-run.ts"
import { audience, type Broadcast, broadcastsOf, catchUp, present, viewersOf, watched } from "./broadcast-state.ts"
import { announce, openChat } from "./chat-ops.ts"
import { isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { personOf } from "./chat-views.ts"
import { isMuted } from "./message-push.ts"
import { endPrivate, tellMissed } from "./privates.ts"

/** So long a host may be out of reach. */
const HOST_GRACE_MS = 30_000
/**
 * An emoji outside this list is dropped without an answer, so no free text gets to the audience as
 * a reaction.
 */
const REACTIONS = ["❤️", "🔥", "👏", "😂", "😮", "👍"]

/** During a private only its viewer gets the picture. */
const receivers = ({ viewers, private: talk }: Broadcast) =>
  [...viewers].filter(([, userId]) => talk?.status !== "active" || talk.viewer.id === userId).map(([socket]) => socket)

/**
 * Viewers are counted as people, not sockets: somebody with two tabs open is one.
 */
function stateOf(app: Service, readerId: number, chatId: number): LiveState {
  const broadcast = broadcastsOf(app).get(chatId)
  if (!broadcast) return { chat_id: chatId, live: false }
  const host = personOf(app, readerId, broadcast.host.user_id)
  return { chat_id: chatId, live: true, title: broadcast.title, viewers: viewersOf(broadcast).size, host }
}

/**
 * The payload is made for each member, because the host is shown as that reader sees them. A chat
 * that is gone has nobody to tell.
 */
function tellState(app: Service, chatId: number) {
  const chat = chatStore(app).chats.get(chatId)
  if (chat) announce(app, chat, "live:state", ({ user_id }) => stateOf(app, user_id, chatId))
}

function tellViewers(app: Service, broadcast: Broadcast) {
  const chat = chatStore(app).chats.get(broadcast.chat_id)
  const payload = { chat_id: broadcast.chat_id, viewers: viewersOf(broadcast).size }
  if (chat) announce(app, chat, "live:viewers", () => payload)
}

/**
 * A broadcast that has already ended, or that a restart has replaced, is no longer the one in the
 * map, and nothing happens: otherwise a late call would take the new one off the air. The delete
 * comes before tellState, which reads the map and must find the chat without a broadcast. The host
 * is not told here, only the viewers and the chat.
 */
function end(app: Service, broadcast: Broadcast, reason: string) {
  const all = broadcastsOf(app)
  if (all.get(broadcast.chat_id) !== broadcast) return
  broadcast.comeBack?.()
  endPrivate(app, broadcast, reason)
  all.delete(broadcast.chat_id)
  app.sockets.send(broadcast.viewers.keys(), "live:ended", { chat_id: broadcast.chat_id })
  tellState(app, broadcast.chat_id)
}

/** Tabs share a session: slices of two recorders would spoil the stream. */
function leaveHost(app: Service, { chat_id, host }: Broadcast, next: Socket) {
  if (host.socket !== next) app.sockets.send([host.socket], "live:ended", { chat_id })
}

/** Only the device that shows itself. */
function hosted(app: Service, { data, session }: SocketCall): Broadcast | undefined {
  // The session is compared and not the socket, so a host is still known after a reconnect or in
  // another tab. An id that is no number becomes NaN and finds nothing.
  const broadcast = broadcastsOf(app).get(Number(data.chat_id))
  return broadcast?.host.session_id === session.id ? broadcast : undefined
}

export function stopBroadcast(app: Service, call: SocketCall) {
  const broadcast = hosted(app, call)
  if (broadcast) end(app, broadcast, "live_ended")
}

export function broadcasts(app: Service) {
  const { http, sockets, clock } = app
  const all = broadcastsOf(app)
  const store = chatStore(app)

  // The reply is the same event that tellState announces, but for the asking socket alone.
  sockets.on("live:peek", ({ user, data, socket }) => {
    const { chat } = openChat(app, user.id, data.chat_id)
    app.sockets.send([socket], "live:state", stateOf(app, user.id, chat.id))
  })

  // Administrators may go on air, though not in a direct chat. While somebody else is on air the
  // start is refused; the same person starting again takes over their own broadcast.
  sockets.on("live:start", ({ user, session, socket, data }) => {
    const { chat, me } = openChat(app, user.id, data.chat_id)
    if (!isAdmin(me) || chat.type === "direct") throw forbidden()
    const before = all.get(chat.id)
    if (before && before.host.user_id !== user.id) throw badInput("В этом чате уже идёт трансляция")
    const mime = String(data.mime)
    // The type is sent on to the viewers' players, so only this narrow form passes:
    // "video/webm;codecs=vp8,opus" does, "video/mp4" or a space after the semicolon doesn't.
    if (!/^(audio|video)\/webm(;codecs=[\w,]+)?$/.test(mime)) throw badInput("Неизвестный формат записи")
    // After a reload their page knows nothing of the broadcast: it begins anew, for the same viewers.
    if (before) {
      // This has to happen on the old record: the new one starts without a private and without a
      // waiting end, so both would be lost from sight.
      before.comeBack?.()
      endPrivate(app, before, "host_lost")
      leaveHost(app, before, socket)
    }
    // The host's new page needn't hear of a private from before. Notices for viewers stay and move
    // into the new record.
    before?.missed.delete(user.id)
    // Title, start time and run are new, while viewers, tips and notices are the same maps as
    // before, so nobody has to join again and the tip totals go on.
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
    // Only a first start sends pushes; a reload would otherwise call everybody again.
    if (before) return
    for (const member of store.membersOf(chat.id)) {
      if (member.user_id === user.id || isMuted(app, member)) continue
      const body = String(data.title ?? "").trim() || "Прямой эфир"
      sendPush(app, member.user_id, () => ({ title: chat.name, body: `🔴 ${body}`, data: { chat_id: chat.id } }))
    }
  })

  // For a page that lost its connection but still knows of its broadcast. The run is made anew, so
  // it takes nothing until a slice with the beginning of a recording comes, and the viewers get
  // that one as fresh. leaveHost must come before the socket is replaced, as it tells the old one.
  sockets.on("live:resume", (call) => {
    const broadcast = hosted(app, call)
    if (!broadcast) return { ok: false }
    broadcast.comeBack?.()
    broadcast.comeBack = undefined
    leaveHost(app, broadcast, call.socket)
    broadcast.host.socket = call.socket
    broadcast.run = createMediaRun(broadcast.run.mime)
    tellMissed(app, broadcast, call.user.id, call.socket)
    return { ok: true }
  })

  sockets.on("live:chunk", (call) => {
    const broadcast = hosted(app, call)
    const { data } = call.data
    // The session isn't enough here, since another tab may share it. An empty slice must not get
    // through either: as the first of a run it would match the recording mark, zero bytes against
    // zero, and the real beginning would then no longer count as first.
    if (broadcast?.host.socket !== call.socket || !Buffer.isBuffer(data) || data.length === 0) return
    const slice = broadcast.run.add(data)
    if (slice) app.sockets.send(receivers(broadcast), "live:data", { chat_id: broadcast.chat_id, ...slice })
  })

  // They show themselves only as long as they may, or nobody else could.
  clock.everySecond(() => {
    // The list is a copy, because end() removes entries from the map during the loop. A host who
    // has left the chat counts like one who lost the rank.
    for (const broadcast of [...all.values()]) {
      const member = store.member(broadcast.chat_id, broadcast.host.user_id)
      if (member && isAdmin(member)) continue
      app.sockets.send([broadcast.host.socket], "live:ended", { chat_id: broadcast.chat_id })
      end(app, broadcast, "live_ended")
    }
  })

  // One socket may watch several chats, so all broadcasts are searched.
  const leave = (socket: Socket) => {
    for (const broadcast of all.values()) {
      const userId = broadcast.viewers.get(socket)
      if (userId === undefined) continue
      broadcast.viewers.delete(socket)
      // A private goes on while its viewer still has another socket here: closing one of two tabs
      // doesn't end it.
      if (broadcast.private?.viewer.id === userId && !viewersOf(broadcast).has(userId))
        endPrivate(app, broadcast, "viewer_left")
      tellViewers(app, broadcast)
    }
  }

  sockets.on("live:join", ({ user, data, socket }): LiveInfo => {
    const broadcast = watched(app, user, data.chat_id)
    broadcast.viewers.set(socket, user.id)
    tellViewers(app, broadcast)
    tellMissed(app, broadcast, user.id, socket)
    const { kind, title, started_at, private: talk } = broadcast
    // A private that still waits for its answer hides nothing. During an active one others may
    // join, but they get no picture and are told that it is private.
    const isShut = talk?.status === "active"
    if (!isShut || talk.viewer.id === user.id) catchUp(app, broadcast, socket)
    const host = personOf(app, user.id, broadcast.host.user_id)
    // Sent along with started_at, so a page can work out the time on air even if its own clock is
    // wrong.
    const now = clock.now()
    return { kind, title, started_at, now, host, viewers: viewersOf(broadcast).size, private: isShut }
  })
  sockets.on("live:leave", ({ socket }) => leave(socket))

  sockets.onDisconnect(({ socket, user }) => {
    // Taken before leave(), which may end a private. One that was there before and is gone after
    // was ended by this disconnect, and its viewer is to be told on coming back.
    const talks = [...all.values()].map((broadcast) => [broadcast, broadcast.private] as const)
    leave(socket)
    for (const [broadcast, talk] of talks) {
      if (talk && !broadcast.private) broadcast.missed.set(user.id, { talk, reason: "viewer_left" })
      if (broadcast.host.socket !== socket) continue
      // Nobody pays for a picture that stands still.
      if (broadcast.private) broadcast.missed.set(user.id, { talk: broadcast.private, reason: "host_lost" })
      // The notice above needs the private, so it is stored before this ends it. The broadcast
      // itself stays in the map, with its viewers, until the grace time runs out.
      endPrivate(app, broadcast, "host_lost")
      broadcast.comeBack = clock.after(HOST_GRACE_MS, () => end(app, broadcast, "host_lost"))
    }
  })

  // Just sockets that have joined can write. Text is trimmed and cut to 300 characters, and an
  // empty one is dropped silently. The author is looked up once, with reader id 0, so everybody
  // gets the same payload.
  sockets.on("live:comment", (call) => {
    const broadcast = present(app, call)
    const text = String(call.data.text ?? "")
      .trim()
      .slice(0, 300)
    if (!broadcast || !text) return
    const user = personOf(app, 0, call.user.id)
    app.sockets.send(audience(broadcast), "live:comment", { chat_id: broadcast.chat_id, user, text, at: clock.now() })
  })
  sockets.on("live:react", (call) => {
    const broadcast = present(app, call)
    const emoji = String(call.data.emoji)
    if (broadcast && REACTIONS.includes(emoji))
      app.sockets.send(audience(broadcast), "live:react", { chat_id: broadcast.chat_id, emoji })
  })

  http.post("/api/vlm/live-tip", async ({ user, body }) => {
    const sum = readAmount(body.amount)
    // Written as a negation so that NaN is refused too; "sum < MILLION" would let it pass.
    if (!(sum >= MILLION)) throw badInput("Минимум 1 USDT VLM")
    await confirmSum(app, user.id, sum, body.auth_key)
    // Looked up only after the wait for the confirmation, as the broadcast may have ended
    // meanwhile. No other wait follows, so the payment goes to the host found here.
    const broadcast = watched(app, user, body.chat_id)
    if (broadcast.host.user_id === user.id) throw badInput("Себе донат не отправить")
    const { chat_id } = broadcast
    const idempotency_key = textOf(body.idempotency_key, "ключ", 100, false)
    // Taken first: if this throws, the host has been given nothing. The host gets the whole sum of
    // a tip, with no share held back.
    take(app, user.id, { sum, type: "transfer", party_id: broadcast.host.user_id, chat_id, idempotency_key })
    give(app, broadcast.host.user_id, { sum, type: "transfer", kind: "tip", party_id: user.id, chat_id })
    broadcast.tips.set(user.id, (broadcast.tips.get(user.id) ?? 0) + sum)
    // Sums add up per person: after tips of 5 and 3 from one and 7 from another, the first leads
    // with 8 and the total is 15.
    const best = [...broadcast.tips].sort((a, b) => b[1] - a[1])
    const tip: LiveTip = {
      chat_id,
      user: personOf(app, 0, user.id),
      amount: sum / MILLION,
      text: body.text ? String(body.text).trim().slice(0, 120) : undefined,
      at: clock.now(),
      total: best.reduce((total, [, sum]) => total + sum, 0) / MILLION,
      top: best.slice(0, 5).map(([id, amount]) => ({ user: personOf(app, 0, id), amount: amount / MILLION })),
    }
    app.sockets.send(audience(broadcast), "live:tip", tip)
  })
}
