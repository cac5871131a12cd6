import { randomBytes } from "node:crypto"
import type {
  AdminRightsReply,
  ChatReply,
  GroupLogReply,
  JoinRequestsReply,
  SealedKeyEntry,
} from "../../contract/chat.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { keysForExactly, keysOf, textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { announceChat, type Entry, openChat, removeFromChat } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { ADMIN_RIGHTS, type AdminRight, hasRight, isAdmin, MEMBER_PERMS, may } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor, personOf } from "./chat-views.ts"
import { groupLog, noteAction } from "./group-log.ts"
import { addMember, keepKeys, reachable } from "./new-chats.ts"

const PHOTO_BYTES = 3 * 1024 * 1024
const SLOW_STEPS = [0, 10, 30, 60, 300, 900, 3600]
const LOG_PAGE = 50

/** Only the given switches, and only true or false. */
function switches(value: unknown, names: readonly string[]): Record<string, boolean> {
  const given = Object.entries(typeof value === "object" && value ? value : {})
  if (given.some(([name, on]) => !names.includes(name) || typeof on !== "boolean")) throw badInput("Неизвестное право")
  return Object.fromEntries(given)
}

const onOff = (on: boolean | undefined) => (on ? "включил(а)" : "выключил(а)")

/** What a change of the group's settings does, for the log. */
function changesOf(chat: ChatRecord, next: Partial<ChatRecord>): string[] {
  const lines: Partial<Record<keyof ChatRecord, string>> = {
    name: `переименовал(а) группу в «${next.name}»`,
    about: "изменил(а) описание",
    avatar: next.avatar ? "сменил(а) фото" : "удалил(а) фото",
    perms: "изменил(а) права участников",
    slow_sec: next.slow_sec ? `включил(а) медленный режим: раз в ${next.slow_sec} с` : "выключил(а) медленный режим",
    topics: `${onOff(next.topics)} темы`,
    auto_join: `${onOff(next.auto_join)} приём заявок без нажатий`,
  }
  const changed = Object.keys(next) as (keyof ChatRecord)[]
  return changed.flatMap((name) => {
    const isSame = JSON.stringify(chat[name] || null) === JSON.stringify(next[name] || null)
    return isSame ? [] : (lines[name] ?? [])
  })
}

export function groups(app: Service) {
  const { http } = app
  const store = chatStore(app)

  const enterGroup = (call: Call): Entry => {
    const entry = openChat(app, call.user.id, call.params.id)
    if (entry.chat.type !== "group") throw badInput("Это не группа")
    return entry
  }
  const need = ({ chat, me }: Entry, right: AdminRight) => {
    if (!hasRight(chat, me, right)) throw forbidden()
  }
  const needOwner = ({ me }: Entry) => {
    if (me.role !== "owner") throw forbidden("Это может только владелец группы")
  }
  const keep = ({ chat, me }: Entry): ChatReply => {
    store.chats.put(chat)
    announceChat(app, chat)
    return { chat: chatFor(app, me) }
  }
  /** `text` continues the name of who did it; whom it was done to follows. */
  const note = ({ chat, me }: Entry, text: string, ...userIds: number[]) => {
    const names = userIds.map((id) => personOf(app, me.user_id, id).display_name).join(", ")
    noteAction(app, chat.id, me.user_id, names ? `${text}: ${names}` : text)
  }
  const other = ({ chat, me }: Entry, userId: unknown) => {
    const member = store.member(chat.id, Number(userId))
    if (!member || member === me) throw notFound("Участник не найден")
    return member
  }
  /** Without the newest key a newcomer reads nothing that is written from now on. */
  const admit = (
    chat: ChatRecord,
    from: number,
    userIds: number[],
    keys: (SealedKeyEntry & { key_version: number })[],
  ) => {
    const known = keys.filter((key) => key.key_version <= chat.key_version && userIds.includes(key.user_id))
    const current = known.filter((key) => key.key_version === chat.key_version)
    if (!keysForExactly(current, userIds)) throw new Failure(409, "Ключ группы сменился — повторите", "KEY_CHANGED")
    if (userIds.some((id) => !app.accounts.users.get(id)?.identity_pub)) {
      throw badInput("У пользователя нет ключа шифрования")
    }
    keepKeys(app, chat, from, known)
    for (const userId of userIds) addMember(app, chat, userId)
    chat.requests = chat.requests?.filter((request) => !userIds.includes(request.user_id))
    chat.expelled = chat.expelled?.filter((userId) => !userIds.includes(userId))
  }

  http.post("/api/groups/:id{[0-9]+}/keys", (call) => {
    const { chat, me } = enterGroup(call)
    const version = Number(call.body.key_version)
    const keys = keysOf(call.body.keys).map((key) => ({ ...key, key_version: version }))
    const members = store.membersOf(chat.id).map((member) => member.user_id)
    // The sealing device may not have heard yet who rotated, came or left: it starts again from the new record.
    if (version !== chat.key_version + 1 || !keysForExactly(keys, members)) {
      throw new Failure(409, "Ключ группы уже сменился", "KEY_CHANGED")
    }
    if (!chat.rekey && !isAdmin(me)) throw forbidden()
    keepKeys(app, chat, call.user.id, keys)
    chat.key_version = version
    chat.rekey = false
    store.chats.put(chat)
    announceChat(app, chat)
  })

  http.post("/api/chats/:id{[0-9]+}/members", (call) => {
    const entry = enterGroup(call)
    if (!may(entry.chat, entry.me, "add")) throw forbidden("В этой группе участников добавляют администраторы")
    const keys = keysOf(call.body.keys)
    const newcomers = [...new Set(keys.map((key) => key.user_id))].filter((id) => !store.member(entry.chat.id, id))
    for (const id of newcomers) reachable(app, call.user.id, id)
    admit(entry.chat, call.user.id, newcomers, keys)
    if (newcomers.length > 0) note(entry, "добавил(а) в группу", ...newcomers)
    return keep(entry)
  })

  http.delete("/api/groups/:id{[0-9]+}/members/:user{[0-9]+}", (call) => {
    const entry = enterGroup(call)
    const member = other(entry, call.params.user)
    need(entry, "ban")
    if (member.role === "owner" || (member.role === "admin" && entry.me.role !== "owner")) throw forbidden()
    entry.chat.expelled = [...new Set([...(entry.chat.expelled ?? []), member.user_id])]
    note(entry, "удалил(а) из группы", member.user_id)
    removeFromChat(app, entry.chat, member)
    return { chat: chatFor(app, entry.me) }
  })

  // Coming in by the link

  http.post("/api/groups/:id{[0-9]+}/join", ({ user, params, body }) => {
    const chat = store.chats.get(Number(params.id))
    const member = store.member(Number(params.id), user.id)
    if (member) return { member: true, chat: chatFor(app, member) }
    if (chat?.type !== "group" || chat.banned || !chat.invite_code || body.invite !== chat.invite_code) {
      throw notFound("Ссылка больше не работает")
    }
    if (chat.expelled?.includes(user.id))
      throw forbidden("Вас удалили из этой группы. Вернуть может только её участник")
    if (!user.identity_pub) throw badInput("Сначала войдите на устройстве, где есть ключи шифрования")
    const waiting = chat.requests ?? []
    if (!waiting.some((request) => request.user_id === user.id)) {
      chat.requests = [...waiting, { user_id: user.id, at: app.clock.stamp() }]
      store.chats.put(chat)
      announceChat(app, chat)
    }
    return { auto: chat.auto_join ?? false }
  })

  http.get("/api/groups/:id{[0-9]+}/requests", (call): JoinRequestsReply => {
    const entry = enterGroup(call)
    need(entry, "invite")
    return {
      requests: (entry.chat.requests ?? []).map(({ user_id, at }) => ({
        user: personOf(app, call.user.id, user_id),
        at,
      })),
      key_versions: store.keysOf(entry.chat.id).map((key) => key.version),
    }
  })

  http.post("/api/groups/:id{[0-9]+}/requests/:user{[0-9]+}", (call) => {
    const entry = enterGroup(call)
    need(entry, "invite")
    const userId = Number(call.params.user)
    const { chat } = entry
    if (!chat.requests?.some((request) => request.user_id === userId)) throw notFound("Заявка уже рассмотрена")
    if (call.body.approve === true) {
      const keys = Array.isArray(call.body.keys) ? call.body.keys : []
      admit(chat, call.user.id, [userId], keysOf(keys.map((key) => ({ ...key, user_id: userId }))))
    } else chat.requests = chat.requests.filter((request) => request.user_id !== userId)
    note(entry, call.body.approve === true ? "принял(а) заявку" : "отклонил(а) заявку", userId)
    return keep(entry)
  })

  http.post("/api/groups/:id{[0-9]+}/invite", (call) => {
    const entry = enterGroup(call)
    need(entry, "invite")
    const { chat } = entry
    const { action } = call.body
    if (action !== "create" && action !== "reset" && action !== "off") throw badInput("Неизвестное действие")
    // Already as it is wanted.
    if (action !== "reset" && Boolean(chat.invite_code) === (action === "create")) return keep(entry)
    if (action === "off") Object.assign(chat, { invite_code: null, requests: [] })
    else chat.invite_code = randomBytes(12).toString("base64url")
    const done = { create: "создал(а)", reset: "сбросил(а)", off: "выключил(а)" }[action]
    note(entry, `${done} ссылку-приглашение`)
    return keep(entry)
  })

  // Roles

  http.post("/api/groups/:id{[0-9]+}/role", (call) => {
    const entry = enterGroup(call)
    needOwner(entry)
    const { role } = call.body
    if (role !== "admin" && role !== "member") throw badInput("Неизвестная роль")
    const member = other(entry, call.body.user_id)
    if (member.role !== role) {
      note(entry, role === "admin" ? "назначил(а) администратором" : "снял(а) с администраторов", member.user_id)
      store.members.put(Object.assign(member, { role, rights: undefined }))
    }
    return keep(entry)
  })

  http.post("/api/groups/:id{[0-9]+}/owner", (call) => {
    const entry = enterGroup(call)
    needOwner(entry)
    const heir = other(entry, call.body.user_id)
    note(entry, "передал(а) группу", heir.user_id)
    store.members.put(Object.assign(heir, { role: "owner", rights: undefined }))
    store.members.put(Object.assign(entry.me, { role: "admin" }))
    return keep(entry)
  })

  const rightsOf = (call: Call) => {
    const entry = enterGroup(call)
    needOwner(entry)
    const member = other(entry, call.params.user)
    if (!isAdmin(member)) throw badInput("Это не администратор")
    const reply = (): AdminRightsReply => ({
      rights: Object.fromEntries(ADMIN_RIGHTS.map((right) => [right, member.rights?.[right] !== false])),
    })
    return { entry, member, reply }
  }
  http.get("/api/groups/:id{[0-9]+}/admins/:user{[0-9]+}/rights", (call) => rightsOf(call).reply())
  http.post("/api/groups/:id{[0-9]+}/admins/:user{[0-9]+}/rights", (call) => {
    const { entry, member, reply } = rightsOf(call)
    member.rights = { ...member.rights, ...switches(call.body.rights, ADMIN_RIGHTS) }
    store.members.put(member)
    note(entry, "изменил(а) права администратора", member.user_id)
    keep(entry)
    return reply()
  })

  http.get("/api/groups/:id{[0-9]+}/log", (call): GroupLogReply => {
    const { chat, me } = enterGroup(call)
    if (!isAdmin(me)) throw forbidden()
    const before = Number(call.query.before ?? Infinity)
    const older = groupLog(app, chat.id).filter((entry) => entry.id < before)
    return {
      entries: older
        .slice(-LOG_PAGE)
        .reverse()
        .map(({ id, actor_id, text, created_at }) => ({
          id,
          text,
          created_at,
          actor: personOf(app, call.user.id, actor_id),
        })),
      more: older.length > LOG_PAGE,
    }
  })

  // Name, photo and rules

  http.patch(
    "/api/groups/:id{[0-9]+}",
    async (call) => {
      const fields: Record<string, unknown> = call.form ? Object.fromEntries(call.form) : call.body
      const photo = fields.avatar instanceof File ? new Uint8Array(await fields.avatar.arrayBuffer()) : null
      const entry = enterGroup(call)
      const { chat, me } = entry
      const has = (...names: string[]) => names.some((name) => fields[name] !== undefined)
      if (has("name", "about", "avatar", "remove_avatar") && !may(chat, me, "info")) throw forbidden()
      if (has("perms", "slow_sec", "topics")) need(entry, "info")
      if (has("auto_join")) need(entry, "invite")

      const next: Partial<ChatRecord> = {}
      if (has("name")) next.name = textOf(fields.name, "название", 64)
      if (has("about")) next.about = textOf(fields.about, "описание", 500, false)
      if (has("perms")) next.perms = { ...chat.perms, ...switches(fields.perms, MEMBER_PERMS) }
      if (has("slow_sec")) next.slow_sec = Number(fields.slow_sec)
      if (has("slow_sec") && !SLOW_STEPS.includes(next.slow_sec!)) throw badInput("Неизвестный срок")
      if (has("topics")) next.topics = fields.topics === true
      if (has("auto_join")) next.auto_join = fields.auto_join === true
      if (photo && photo.length > PHOTO_BYTES) throw new Failure(413, "Фото больше 3 МБ", "FILE_TOO_BIG")
      if (photo || fields.remove_avatar === true) {
        dropFile(app.state, chat.avatar)
        next.avatar = photo && fileUrl(keepFile(app.state, photo))
      }
      for (const line of changesOf(chat, next)) note(entry, line)
      Object.assign(chat, next)
      return keep(entry)
    },
    { limit: PHOTO_BYTES + 64 * 1024 },
  )
}
