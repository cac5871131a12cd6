/*
 * Turns the raw fields of a send into checked content and message meta, and decides whether the
 * member may send at all and how soon again. `readFields` hides whether the call came as JSON or
 * as a form; `readContent` and `readMeta` then work only with its readers. Bot chats and channels
 * take plain text, other chats sealed content under a known key version. Refusals are thrown as
 * failures, while most options that don't suit the chat are dropped silently.
 */
import type { MessageMeta } from "../../contract/message.ts"
import { serverTime, timeMs } from "../base/clock.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { isSealed } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { checkMayWrite, type Entry } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { isAdmin, may } from "./chat-rights.ts"

// What a message is sent with, and whether it may be.

export const LONGEST_TEXT = 20_000
/**
 * Compared with the length of the sealed string, so it counts characters: 524,288 of them.
 */
const LONGEST_CONTENT = 512 * 1024
/** The longest id that a client may make. */
const LONGEST_ID = 64
const LIVE_MINUTES = 24 * 60

/** Bot chats and channels carry plain text; everywhere else only sealed content may reach the server. */
export const isPlain = (chat: ChatRecord) => chat.type === "bot" || chat.type === "channel"

/** The fields of a send, which come as JSON or as the texts of a form. */
export function readFields({ body, form }: Call) {
  // A form answers null for a missing field. It becomes undefined here, as in a JSON body.
  const raw = (name: string): unknown => (form ? (form.get(name) ?? undefined) : body[name])
  // An empty string counts as not given, and so does any value that is not a string.
  const text = (name: string) => {
    const value = raw(name)
    return typeof value === "string" && value !== "" ? value : undefined
  }
  const number = (name: string) => {
    const value = raw(name)
    // Text that is no number comes out as NaN, not as undefined, so the callers have to deal with
    // it: `checkSealed` refuses it, and `album_i` falls back to 0.
    return value === undefined || value === null || value === "" ? undefined : Number(value)
  }
  const id = (name: string) => {
    const value = text(name)
    if (value && value.length > LONGEST_ID) throw badInput(`Слишком длинное поле ${name}`)
    return value
  }
  // A form can only send texts, hence "1" and "true". Everything else is false, including "0",
  // "false" and the number 1.
  const flag = (name: string) => [true, "1", "true"].includes(raw(name) as string | boolean)
  // A form carries lists and objects as JSON text, while a JSON body has them ready. Broken text
  // becomes undefined, as if the field were missing.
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
export type Fields = ReturnType<typeof readFields>

export function readContent(chat: ChatRecord, fields: Fields, hasFile: boolean) {
  const type = fields.text("type")
  const content = fields.text("content") ?? ""
  if (isPlain(chat)) {
    if (type !== "text") throw badInput("В этом чате сообщения не шифруются")
    // With a file the text may be empty. A sealed chat makes no such exception: its content must
    // be sealed even beside a file.
    if (!content.trim() && !hasFile) throw badInput("Пустое сообщение")
    if (content.length > LONGEST_TEXT) throw badInput("Слишком длинное сообщение")
    return { type, content } as const
  }
  if (type !== "e2e") throw badInput("В этот чат уходят только зашифрованные сообщения")
  const key_version = fields.number("key_version") ?? 1
  return { type, content: checkSealed(chat, content, key_version), key_version } as const
}

export function checkSealed(chat: ChatRecord, content: unknown, keyVersion: number): string {
  if (!isSealed(content)) throw badInput("Пустое сообщение")
  if (content.length > LONGEST_CONTENT) throw badInput("Слишком длинное сообщение")
  // A chat at key version 3 takes 1 to 3, so a message sealed just before a key change still gets
  // in. The integer test also catches NaN.
  if (!Number.isInteger(keyVersion) || keyVersion < 1 || keyVersion > chat.key_version) {
    throw badInput("Неизвестная версия ключа чата")
  }
  return content
}

export function checkRights(app: Service, entry: Entry, hasFile: boolean) {
  const { store, chat, me } = entry
  checkMayWrite(app, entry)
  if (hasFile && !may(chat, me, "media")) throw forbidden("Отправлять файлы в этой группе могут только администраторы")
  if (chat.type === "direct" && !chat.saved) {
    // The `!` relies on a direct chat having a second member record, which is why saved chats are
    // left out above. That record may outlast the account, so the account is looked up separately.
    const peerId = store.membersOf(chat.id).find((member) => member !== me)!.user_id
    if (!app.accounts.users.get(peerId)) throw new Failure(410, "Собеседник удалил свой аккаунт")
  }
}

/** Slow mode counts when a message goes out, not when it is written for later. */
export function checkPace(app: Service, { store, chat, me }: Entry, album?: string) {
  if (chat.type !== "group" || !chat.slow_sec || isAdmin(me)) return
  // System messages don't start the wait, even when they bear the member's id.
  const own = store.lineOf(chat.id).findLast((message) => message.sender_id === me.user_id && message.type !== "system")
  // The photos of one album are one thing said.
  if (!own || (album && own.meta.album === album)) return
  // Elapsed time is rounded down, so a begun second is waited out. With 30 seconds of slow mode
  // and 12.7 seconds gone the wait is 18; after 30 full seconds it is 0 and the message passes.
  const wait = chat.slow_sec - Math.floor((app.clock.now() - timeMs(own.created_at)) / 1000)
  if (wait > 0) {
    throw new Failure(429, `Медленный режим: следующее сообщение — через ${wait} с`, "SLOW_MODE")
  }
}

interface Sender {
  clientId: string | undefined
  /** Signs the posts of a channel that wants it. */
  author: string
  now: number
}

export function readMeta(entry: Entry, fields: Fields, { clientId, author, now }: Sender): MessageMeta {
  const { store, chat, me } = entry
  const meta: MessageMeta = {}
  if (clientId) meta.client_id = clientId
  const album = fields.id("album")
  if (album) Object.assign(meta, { album, album_i: fields.number("album_i") || 0 })
  const once = fields.text("once")
  // Has to come before `ephemeral`, which gives way to `once`. A message never carries both.
  if ((once === "image" || once === "video") && !album && !isPlain(chat)) meta.once = once
  if (fields.flag("ephemeral") && !chat.saved && !meta.once && !isPlain(chat)) meta.ephemeral = true
  if (fields.flag("silent")) meta.silent = true
  const from = fields.text("forward_from")
  if (from) meta.forward = { from: from.slice(0, 128) }
  if (chat.type === "group") {
    const given = fields.parsed("mentions")
    // Ids of people outside the group fall out, then duplicates: [5, "5", 9] becomes [5] if 9 is
    // no member.
    const mentions = Array.isArray(given) ? given.map(Number).filter((id) => store.member(chat.id, id)) : []
    if (mentions.length) meta.mentions = [...new Set(mentions)]
    if (fields.flag("mention_all") && isAdmin(me)) meta.mention_all = true
  }
  if (chat.channel) {
    if (chat.channel.signatures) meta.author = author
    // Rounded to two places before the range is checked: "2.499" becomes 2.5, stored below as
    // 2,500,000.
    const price = Math.round(Number(fields.text("access_price") ?? 0) * 100) / 100
    if (price && !(chat.channel.adult && price >= 0.1 && price <= 5000))
      throw badInput("Цена — от 0,1 до 5 000 USDT VLM")
    if (price) meta.access = { price: price * 1_000_000 }
    else if (chat.channel.adult && fields.flag("access_subs")) meta.access = { subs: true }
  }
  const live = fields.parsed("live") as { minutes?: unknown } | undefined
  const minutes = Number(live?.minutes)
  // Without `live` the minutes are NaN and fail the first comparison. 15 minutes give an end
  // 900,000 ms after `now`; 1,440 is the longest accepted.
  if (minutes > 0 && minutes <= LIVE_MINUTES) meta.live = { minutes, until: serverTime(now + minutes * 60_000) }
  return meta
}
