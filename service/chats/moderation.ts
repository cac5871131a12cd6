/*
 * Runs the review of a new 18+ channel on timers. startReview marks the channel as pending and
 * asks its owner through a bot chat to turn on a camera; the socket handlers then follow that
 * camera, and approve publishes the channel. Two timers can lead to approve, the long one from
 * startReview and the short one from a running camera, and whichever comes second finds the
 * channel no longer pending. The moderation function has to run before a review starts, because it
 * makes the account that the messages come from.
 */
import { Failure, forbidden } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { announceChat, postMessage } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { botChat } from "./new-chats.ts"

/**
 * Both delays count from the start of the camera: after 1 second the owner hears of a viewer,
 * after 6 seconds the decision falls.
 */
const COMES_MS = 1000
const WATCHES_MS = 6000
/** The check ends by itself after this time: not every machine has a camera. */
const GIVES_UP_MS = 10 * 60_000

/** The cameras that are on, by channel, with what calls the moderator off. */
const watched = shared(() => new Map<number, { userId: number; sessionId: string; callOff: () => void }>())

/**
 * Relies on the account that moderation() adds, hence the assertion.
 */
const moderator = ({ accounts }: Service) => accounts.users.find((user) => user.face === "moderation")!

const ownerOf = (app: Service, chat: ChatRecord) =>
  chatStore(app)
    .membersOf(chat.id)
    .find(({ role }) => role === "owner")

function say(app: Service, userId: number, content: string, meta = {}) {
  const bot = moderator(app)
  postMessage(app, botChat(app, userId, bot), bot.id, { type: "text", content, meta })
}

function approve(app: Service, chat: ChatRecord) {
  const { channel } = chat
  // The timers hold on to the record they were started with. If the channel was deleted or its
  // record replaced meanwhile, or it is already approved, nothing happens, so the owner isn't told
  // twice.
  if (chatStore(app).chats.get(chat.id) !== chat || channel?.adult_status !== "pending") return
  channel.adult_status = "approved"
  chatStore(app).chats.put(chat)
  announceChat(app, chat)
  const owner = ownerOf(app, chat)
  if (owner) say(app, owner.user_id, `Канал «${chat.name}» проверен и опубликован.`)
}

/** A new 18+ channel: its owner is asked to show themselves. */
export function startReview(app: Service, chat: ChatRecord) {
  chat.channel!.adult_status = "pending"
  // Set before the owner is looked for, so a channel without one still leaves the pending state.
  app.clock.after(GIVES_UP_MS, () => approve(app, chat))
  const owner = ownerOf(app, chat)
  if (!owner) return
  const button = { label: "Включить камеру", action: "adult_camera", channel_id: chat.id }
  say(app, owner.user_id, `Проверяем канал «${chat.name}». Включите камеру и покажите паспорт рядом с лицом.`, {
    buttons: [button],
  })
}

/** Plays the moderator who looks at a new 18+ channel, and at its owner. */
export function moderation(app: Service) {
  const { sockets, clock, accounts } = app
  if (!moderator(app)) {
    const name = { username: "vellomirk_moderation", display_name: "Модерация Vellomirk" }
    accounts.addUser({ ...name, about: "Проверка каналов 18+", is_bot: true, official: true, face: "moderation" })
  }

  // Calls off the timers and forgets the camera; for a channel without one it does nothing. The
  // owner is told just when a reason is given, so a stop they asked for themselves sends no event
  // back.
  const stop = (channelId: number, reason?: string) => {
    const camera = watched(app).get(channelId)
    camera?.callOff()
    watched(app).delete(channelId)
    if (camera && reason) sockets.sendTo(camera.userId, "adultcam:ended", () => ({ channel_id: channelId, reason }))
  }

  sockets.on("adultcam:start", ({ user, session, data }: SocketCall) => {
    const chat = chatStore(app).chats.get(Number(data.channel_id))
    if (!chat?.channel || ownerOf(app, chat)?.user_id !== user.id) throw forbidden()
    if (chat.channel.adult_status !== "pending") throw new Failure(409, "Канал уже проверен")
    // A second start replaces the first. Without this the older timers would run on with no entry
    // left through which to call them off.
    stop(chat.id)
    const viewers = { channel_id: chat.id, viewers: 1 }
    // Keeps the functions that cancel the timers. The second timer goes through stop as well, so
    // the entry is gone before the channel is approved.
    const calls = [
      clock.after(COMES_MS, () => sockets.sendTo(user.id, "adultcam:viewers", () => viewers)),
      clock.after(WATCHES_MS, () => {
        stop(chat.id, "decided")
        approve(app, chat)
      }),
    ]
    const callOff = () => {
      for (const call of calls) call()
    }
    watched(app).set(chat.id, { userId: user.id, sessionId: session.id, callOff })
    return { viewers: 0 }
  })
  // Nobody here looks at the picture.
  sockets.on("adultcam:chunk", () => {})
  sockets.on("adultcam:stop", ({ session, data }) => {
    const id = Number(data.channel_id)
    // A stop from another session of the same owner is ignored: the camera belongs to the session
    // that started it.
    if (watched(app).get(id)?.sessionId === session.id) stop(id)
  })
  sockets.onDisconnect(({ session }) => {
    // stop deletes the entry being visited, which a Map allows during its own loop.
    for (const [id, { sessionId }] of watched(app)) if (sessionId === session.id) stop(id)
  })
}
