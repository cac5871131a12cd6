import type { MessageAtReply, MessageMeta, MessageReply, MessagesReply } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { serverTime } from "../base/clock.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import { fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { isSealed } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { botHears } from "./bots.ts"
import {
  announce,
  announceChat,
  checkMayWrite,
  type Draft,
  type Entry,
  keepOwn,
  openChat,
  openMessage,
  postMessage,
  releaseFile,
  removeMessages,
} from "./chat-ops.ts"
import type { ChatRecord, MessageRecord } from "./chat-records.ts"
import { hasRight, isAdmin, may } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { messageFor } from "./chat-views.ts"
import { pollFrom } from "./polls.ts"
import { checkSize, finishedUpload, largestForm } from "./uploads.ts"

const PAGE = 60
const LONGEST_TEXT = 20_000
const LONGEST_CONTENT = 512 * 1024
/** Of the ids that clients make. */
const LONGEST_ID = 64
const LIVE_MINUTES = 24 * 60

/** Bot chats and channels carry plain text; everywhere else only sealed content may reach the server. */
const isPlain = (chat: ChatRecord) => chat.type === "bot" || chat.type === "channel"

/** The fields of a send, which come as JSON or as the texts of a form. */
function readFields({ body, form }: Call) {
  const raw = (name: string): unknown => (form ? (form.get(name) ?? undefined) : body[name])
  const text = (name: string) => {
    const value = raw(name)
    return typeof value === "string" && value !== "" ? value : undefined
  }
  const number = (name: string) => {
    const value = raw(name)
    return value === undefined || value === null || value === "" ? undefined : Number(value)
  }
  const id = (name: string) => {
    const value = text(name)
    if (value && value.length > LONGEST_ID) throw badInput(`Слишком длинное поле ${name}`)
    return value
  }
  const flag = (name: string) => [true, "1", "true"].includes(raw(name) as string | boolean)
  const parsed = (name: string): unknown => {
    const value = raw(name)
    if (typeof value !== "string") return value
    try {
      return JSON.parse(value)
    } catch {
      return undefined
    }
  }
  const file = raw("file")
  return { text, id, number, flag, parsed, file: file instanceof File ? file : null }
}
type Fields = ReturnType<typeof readFields>

function readContent(chat: ChatRecord, fields: Fields, hasFile: boolean) {
  const type = fields.text("type")
  const content = fields.text("content") ?? ""
  if (isPlain(chat)) {
    if (type !== "text") throw badInput("В этом чате сообщения не шифруются")
    if (!content.trim() && !hasFile) throw badInput("Пустое сообщение")
    if (content.length > LONGEST_TEXT) throw badInput("Слишком длинное сообщение")
    return { type, content } as const
  }
  if (type !== "e2e") throw badInput("В этот чат уходят только зашифрованные сообщения")
  const key_version = fields.number("key_version") ?? 1
  return { type, content: checkSealed(chat, content, key_version), key_version } as const
}

function checkSealed(chat: ChatRecord, content: unknown, keyVersion: number): string {
  if (!isSealed(content)) throw badInput("Пустое сообщение")
  if (content.length > LONGEST_CONTENT) throw badInput("Слишком длинное сообщение")
  if (!Number.isInteger(keyVersion) || keyVersion < 1 || keyVersion > chat.key_version) {
    throw badInput("Неизвестная версия ключа чата")
  }
  return content
}

function checkRights(app: Service, entry: Entry, hasFile: boolean, album: string | undefined) {
  const { store, chat, me } = entry
  checkMayWrite(app, entry)
  if (hasFile && !may(chat, me, "media")) throw forbidden("Отправлять файлы в этой группе могут только администраторы")
  if (chat.type === "direct" && !chat.saved) {
    const peerId = store.membersOf(chat.id).find((member) => member !== me)!.user_id
    if (!app.accounts.users.get(peerId)) throw new Failure(410, "Собеседник удалил свой аккаунт")
  }
  if (chat.type !== "group" || !chat.slow_sec || isAdmin(me)) return
  const own = store.lineOf(chat.id).findLast((message) => message.sender_id === me.user_id && message.type !== "system")
  // The photos of one album are one thing said.
  if (!own || (album && own.meta.album === album)) return
  const wait = chat.slow_sec - Math.floor((app.clock.now() - Date.parse(`${own.created_at.replace(" ", "T")}Z`)) / 1000)
  if (wait > 0) {
    throw new Failure(429, `Медленный режим: следующее сообщение — через ${wait} с`, "SLOW_MODE")
  }
}

const kindOf = (mime: string) => /^(image|video)\//.exec(mime)?.[1] ?? "file"

function readMeta(entry: Entry, fields: Fields, clientId: string | undefined, now: number): MessageMeta {
  const { store, chat, me } = entry
  const meta: MessageMeta = {}
  if (clientId) meta.client_id = clientId
  const album = fields.id("album")
  if (album) Object.assign(meta, { album, album_i: fields.number("album_i") || 0 })
  const once = fields.text("once")
  if ((once === "image" || once === "video") && !album && !isPlain(chat)) meta.once = once
  if (fields.flag("ephemeral") && !chat.saved && !meta.once && !isPlain(chat)) meta.ephemeral = true
  if (fields.flag("silent")) meta.silent = true
  const from = fields.text("forward_from")
  if (from) meta.forward = { from: from.slice(0, 128) }
  if (chat.type === "group") {
    const given = fields.parsed("mentions")
    const mentions = Array.isArray(given) ? given.map(Number).filter((id) => store.member(chat.id, id)) : []
    if (mentions.length) meta.mentions = [...new Set(mentions)]
    if (fields.flag("mention_all") && isAdmin(me)) meta.mention_all = true
  }
  const live = fields.parsed("live") as { minutes?: unknown } | undefined
  const minutes = Number(live?.minutes)
  if (minutes > 0 && minutes <= LIVE_MINUTES) meta.live = { minutes, until: serverTime(now + minutes * 60_000) }
  return meta
}

export function messages(app: Service) {
  const { http, clock, state } = app
  const store = chatStore(app)

  async function send(call: Call): Promise<MessageReply> {
    const fields = readFields(call)
    const formFile = fields.file
    const bytes = formFile && new Uint8Array(await formFile.arrayBuffer())
    // From here on nothing waits: two tries of one message at once can't both find it missing.
    const clientId = fields.id("client_id")
    const stored = clientId && store.sentBy(call.user.id, clientId)
    if (stored) return repeated(call.user, stored)

    const entry = openChat(app, call.user.id, call.params.id)
    const { chat, me } = entry
    const uploadId = fields.text("upload_id")
    const hasFile = Boolean(bytes || uploadId)
    const content = readContent(chat, fields, hasFile)
    checkRights(app, entry, hasFile, fields.text("album"))
    const upload = uploadId ? finishedUpload(app, call.user.id, uploadId) : null
    if (bytes) checkSize(app, call.user, bytes.length)
    const meta = readMeta(entry, fields, clientId, clock.now())
    const poll = pollFrom(fields.parsed("poll"), isPlain(chat))
    if (poll?.options) meta.poll = { options: poll.options }
    const replyTo = store.message(fields.number("reply_to_id") ?? 0)

    const draft: Draft = { ...content, meta, poll: poll?.record, topic_id: fields.number("topic_id") || undefined }
    if (replyTo?.chat_id === chat.id && store.sees(me, replyTo)) draft.reply_to_id = replyTo.id
    const file = upload?.take() ?? (bytes && keepFile(state, bytes))
    if (file) {
      draft.file = file
      const others = store.membersOf(chat.id).filter((member) => member !== me)
      if (meta.ephemeral || meta.once) draft.awaiting = others.map((member) => member.user_id)
      if (isPlain(chat)) {
        const mime = formFile?.type || "application/octet-stream"
        const size = upload?.size ?? bytes?.length
        meta.external = { url: fileUrl(file), kind: kindOf(mime), name: formFile?.name ?? "file", mime, size }
      }
    }
    const message = postMessage(app, chat, call.user.id, draft)
    if (chat.type === "bot") botHears(app, chat, message)
    return { message: messageFor(app, me, message) }
  }

  const repeated = (user: UserRecord, message: MessageRecord): MessageReply => {
    const member = store.member(message.chat_id, user.id)
    if (message.gone || !member) throw new Failure(410, "Сообщение уже удалено", "MESSAGE_GONE")
    return { message: messageFor(app, member, message) }
  }

  http.post("/api/chats/:id{[0-9]+}/messages", send, { limit: largestForm(app) })

  http.get("/api/chats/:id{[0-9]+}/messages", ({ user, params, query }): MessagesReply => {
    const { me } = openChat(app, user.id, params.id)
    const limit = Math.min(Math.max(Math.trunc(Number(query.limit ?? PAGE)) || PAGE, 1), 200)
    const before = query.before === undefined ? undefined : Number(query.before) || 0
    const page = store.history(me, { limit, before, files: query.files === "1" })
    return { messages: page.map((message) => messageFor(app, me, message)) }
  })

  http.get("/api/chats/:id{[0-9]+}/messages/at", ({ user, params, query }): MessageAtReply => {
    const { me } = openChat(app, user.id, params.id)
    const time = Date.parse(query.t ?? "")
    if (Number.isNaN(time)) throw badInput("Неверная дата")
    return store.messageAt(me, serverTime(Math.max(time, 0))) ?? {}
  })

  http.patch("/api/messages/:id{[0-9]+}", ({ user, params, body }): MessageReply => {
    const entry = openMessage(app, user.id, params.id)
    const { chat, me, message } = entry
    const ownPost = message.sender_id === user.id || (chat.type === "channel" && isAdmin(me))
    if (!ownPost || message.type === "system") throw forbidden("Изменить можно только своё сообщение")
    checkMayWrite(app, entry)
    if (message.type === "e2e") {
      const keyVersion = Number(body.key_version ?? message.key_version ?? 1)
      message.content = checkSealed(chat, body.content, keyVersion)
      message.key_version = keyVersion
    } else {
      const text = typeof body.content === "string" ? body.content.trim() : ""
      if (!text) throw badInput("Пустое сообщение")
      if (text.length > LONGEST_TEXT) throw badInput("Слишком длинное сообщение")
      message.content = text
    }
    message.edited_at = clock.stamp()
    store.saveMessage(message)
    announce(app, chat, "message:edited", (viewer) => messageFor(app, viewer, message))
    announceChat(app, chat)
    return { message: messageFor(app, me, message) }
  })

  http.delete("/api/messages/:id{[0-9]+}", ({ user, params }) => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    const shared = chat.type === "group" || chat.type === "channel"
    if (message.sender_id !== user.id && !(shared && hasRight(chat, me, "delete"))) {
      throw forbidden("Удалить у всех можно только своё сообщение")
    }
    removeMessages(app, chat, [message])
    announce(app, chat, "message:deleted", () => ({ chat_id: chat.id, message_id: message.id }))
    announceChat(app, chat)
  })

  http.post("/api/messages/:id{[0-9]+}/hide", ({ user, session, params }) => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    store.hideMessage(me, message)
    releaseFile(app, message, user.id)
    const gone = { chat_id: chat.id, message_id: message.id }
    app.sockets.sendTo(user.id, "message:deleted", () => gone, { exceptSession: session.id })
    keepOwn(app, me)
  })

  http.post("/api/messages/:id{[0-9]+}/downloaded", ({ user, params }) => {
    const { message } = openMessage(app, user.id, params.id)
    if (message.meta.ephemeral) releaseFile(app, message, user.id)
  })

  clock.everySecond(() => {
    const expired = store.expired(clock.stamp())
    for (const chatId of new Set(expired.map((message) => message.chat_id))) {
      const chat = store.chats.get(chatId)!
      removeMessages(
        app,
        chat,
        expired.filter((message) => message.chat_id === chatId),
      )
      announceChat(app, chat)
    }
  })
}
