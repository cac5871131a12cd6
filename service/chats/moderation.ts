import type { KycReply, KycRequest } from "../../contract/moderation.ts"
import type { UserRecord } from "../base/accounts.ts"
import { pictureReply } from "../base/drawing.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { announceChat, postMessage } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { botChat } from "./new-chats.ts"

const COMES_MS = 1000
const WATCHES_MS = 6000
/** So long after the connection, a client of the staff has its screens. */
const OPENS_MS = 3000
/** The check ends by itself after this time: not every machine has a camera. */
const GIVES_UP_MS = 10 * 60_000

/** The cameras that are on, by channel, with what calls the moderator off. */
const watched = shared(() => new Map<number, { userId: number; sessionId: string; callOff: () => void }>())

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
  app.clock.after(GIVES_UP_MS, () => approve(app, chat))
  const owner = ownerOf(app, chat)
  if (!owner) return
  const button = { label: "Включить камеру", action: "adult_camera", channel_id: chat.id }
  say(app, owner.user_id, `Проверяем канал «${chat.name}». Включите камеру и покажите паспорт рядом с лицом.`, {
    buttons: [button],
  })
}

interface KycRecord extends KycRequest {
  note?: string
}

/** Only the staff sees these; a drawing stands for each photo. */
const frame = (text: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 400">
<rect width="300" height="400" fill="#26352c"/><circle cx="150" cy="160" r="62" fill="#d9b38c"/>
<rect x="60" y="240" width="180" height="120" rx="60" fill="#4a7a5e"/>
<text x="150" y="388" fill="#fff" font-size="20" text-anchor="middle">${text}</text></svg>`

export function moderation(app: Service) {
  const { http, sockets, clock, accounts, state } = app
  if (!moderator(app)) {
    const name = { username: "vellomirk_moderation", display_name: "Модерация Vellomirk" }
    accounts.addUser({ ...name, about: "Проверка каналов 18+", is_bot: true, official: true, face: "moderation" })
  }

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
    stop(chat.id)
    const viewers = { channel_id: chat.id, viewers: 1 }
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
    if (watched(app).get(id)?.sessionId === session.id) stop(id)
  })
  sockets.onDisconnect(({ session }) => {
    for (const [id, { sessionId }] of watched(app)) if (sessionId === session.id) stop(id)
  })

  // Identity checks

  const requests = state.table<KycRecord>("kyc_requests")
  if (requests.size === 0) {
    requests.put({
      id: 1,
      open: true,
      status: "ждёт решения",
      kind: "model",
      birth_date: "1999-04-12",
      username: "marina_k",
      display_name: "Марина К.",
      reasons: ["Блик закрывает дату на документе"],
      frames: {
        doc: [{ file: "doc-1" }, { file: "doc-2" }],
        selfie: [{ file: "selfie-1" }, { file: "selfie-2" }],
        doc_face: { file: "doc-face" },
      },
    })
  }
  const open = (user: UserRecord, id: unknown) => {
    if (!user.staff) throw forbidden()
    const request = requests.get(Number(id))
    if (!request) throw notFound("Такой заявки нет")
    return request
  }
  const shown = new Set<string>()
  sockets.onConnect(({ user, session }) => {
    const next = requests.find((request) => request.open)
    if (!user.staff || !next || shown.has(session.id)) return
    shown.add(session.id)
    const opened = { kind: "kyc", id: next.id }
    clock.after(OPENS_MS, () => sockets.sendTo(user.id, "staff:open", () => opened, { onlySession: session.id }))
  })
  http.get("/api/cam/admin/kyc/:id{[0-9]+}", ({ user, params }): KycReply => ({ kyc: open(user, params.id) }))
  http.post("/api/cam/admin/kyc/:id{[0-9]+}/decide", ({ user, params, body }) => {
    const request = open(user, params.id)
    const note = String(body.note ?? "").trim()
    if (!request.open) throw new Failure(409, "Заявка уже решена")
    if (body.action !== "approve" && !(body.action === "reject" && note)) throw badInput("Нужно решение с причиной")
    const status = body.action === "approve" ? "одобрена" : "отклонена"
    requests.put({ ...request, open: false, status, decided_by: user.username, note })
  })
  http.get("/api/cam/kyc/:id{[0-9]+}/frame/:file{[a-z0-9-]+}", async ({ user, params }) => {
    open(user, params.id)
    const picture = await pictureReply(frame(params.file!))
    picture.headers.set("Cache-Control", "no-store")
    return picture
  })
}
