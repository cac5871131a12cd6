/*
 * Registers the routes that open, list, silence, archive, expire and end chats, and those that
 * block a person. Handlers that take a chat id first resolve it through enterChat or openChat,
 * which also gives the caller's membership, then check type and role before they change anything.
 * What concerns the caller alone is stored on the membership and answered by keepOwn; the chat's
 * own ttl goes through keepChat. Both direct routes share openDirect, the saved chat being one
 * whose peer is the caller. A sweep once a second ends silences that have run out.
 */
import type { ChatCreatedReply, ChatKeysReply, ChatReply, ChatsReply } from "../../contract/chat.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { keysForExactly, keysOf, textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { setBlock } from "../people/blocks.ts"
import { botHears, serviceBot } from "./bots.ts"
import {
  announceChat,
  checkBlocks,
  clearChat,
  enterChat,
  keepChat,
  keepOwn,
  openChat,
  removeChat,
  removeFromChat,
} from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor } from "./chat-views.ts"
import { botChat, createChat, keepKeys, reachable } from "./new-chats.ts"

/**
 * Compared as text with clock.stamp() in the sweep below, where the year 9999 keeps it later than
 * now, so this silence isn't ended there.
 */
const FOREVER = "9999-12-31 23:59:59"
const YEAR_SECONDS = 365 * 24 * 3600

/** The first one to make the chat gives the keys; everybody later gets the chat as it is. */
function openDirect(app: Service, { user, body }: Call, peerId: number): ChatCreatedReply {
  const store = chatStore(app)
  const known = store.between(user.id, peerId)
  // Unhides the caller's own membership, so a chat that was hidden from their list comes back when
  // they open it. The caller must already be a member, as the lookup result is used without a
  // check.
  const reply = (chat: ChatRecord, created: boolean): ChatCreatedReply => ({
    ...keepOwn(app, Object.assign(store.member(chat.id, user.id)!, { hidden: false })),
    created,
  })
  // A known chat is returned before reachable() is asked and before keys are read, so reopening
  // needs neither.
  if (known) {
    if (known.type === "bot") botHears(app, known)
    return reply(known, false)
  }
  const peer = reachable(app, user.id, peerId)
  if (peer.is_bot) {
    const chat = botChat(app, user.id, peer)
    botHears(app, chat)
    return reply(chat, true)
  }

  // The set folds the caller and the peer into one when they are the same: user 7 with peer 7
  // gives [7] and needs one key, with peer 9 it gives [7, 9] and needs two.
  const people = [...new Set([user.id, peerId])]
  const keys = keysOf(body.keys)
  if (!keysForExactly(keys, people)) throw badInput("Ключ чата нужен обоим участникам")
  const saved = user.id === peerId
  // The peer's membership starts hidden, so the new chat is listed for its maker but not yet for
  // the other side.
  const chat = createChat(
    app,
    { type: "direct", name: saved ? "Сейф" : "", saved },
    people.map((user_id) => ({ user_id, hidden: user_id !== user.id })),
  )
  keepKeys(app, chat, user.id, keys)
  return reply(chat, true)
}

export function chats(app: Service) {
  const { http, clock } = app
  const store = chatStore(app)

  http.get("/api/chats", ({ user }): ChatsReply => {
    const listed = store.membershipsOf(user.id).filter((member) => !member.hidden)
    return { chats: listed.map((member) => chatFor(app, member)) }
  })

  http.post("/api/chats/direct", (call) => openDirect(app, call, Number(call.body.user_id)))
  http.post("/api/chats/saved", (call) => openDirect(app, call, call.user.id))

  http.post(
    "/api/chats/group",
    ({ user, body }): ChatReply => {
      const name = textOf(body.name, "название", 64)
      // Converted before the set removes duplicates, so "5" and 5 count as one person. Anything
      // but an array means a group of the creator alone.
      const others = new Set((Array.isArray(body.member_ids) ? body.member_ids : []).map(Number))
      // The creator is added separately as owner and would otherwise be a member twice.
      others.delete(user.id)
      for (const id of others) {
        if (!reachable(app, user.id, id).identity_pub) throw badInput("У участника нет ключа шифрования")
      }
      const keys = keysOf(body.keys)
      if (!keysForExactly(keys, [user.id, ...others])) throw badInput("Ключ группы нужен каждому участнику")
      const chat = createChat(
        app,
        // "info" is sent as an explicit false: the client takes a missing entry for granted.
        { type: "group", name, perms: { send: true, media: true, add: true, pin: true, info: false, calls: true } },
        [{ user_id: user.id, role: "owner" }, ...[...others].map((user_id) => ({ user_id }))],
      )
      keepKeys(app, chat, user.id, keys)
      announceChat(app, chat)
      return { chat: chatFor(app, store.member(chat.id, user.id)!) }
    },
    { hasEnded: ({ chat }: ChatReply) => !store.chats.get(chat.id) },
  )

  http.post("/api/chats/service/:kind", ({ user, params }): ChatReply => {
    const bot = serviceBot(app, params.kind)
    // Has to be asked before botChat, after which a chat is found whether it is new or not; the
    // bot is told only about a new one.
    const isNew = !store.between(user.id, bot.id)
    const chat = botChat(app, user.id, bot, params.kind === "support" ? "support" : undefined)
    if (isNew) botHears(app, chat)
    return keepOwn(app, Object.assign(store.member(chat.id, user.id)!, { hidden: false }))
  })

  http.get("/api/chats/:id{[0-9]+}/keys", ({ user, params }): ChatKeysReply => {
    const { chat } = enterChat(app, user.id, params.id)
    // Versions that hold no sealed entry for the caller are left out, so somebody who came later
    // gets just those sealed for them.
    const keys = store.keysOf(chat.id).flatMap(({ version, sealed }) => {
      const own = sealed[user.id]
      return own ? [{ key_version: version, ...own }] : []
    })
    return { keys }
  })

  http.post("/api/chats/:id{[0-9]+}/mute", ({ user, params, body }) => {
    const { me } = enterChat(app, user.id, params.id)
    const { until } = body
    // Stays 0 for null and the two words, and the range check below refuses 0, so a missing or
    // malformed term fails there while 3600 passes.
    const seconds = typeof until === "number" ? until : 0
    if (until !== null && until !== "forever" && until !== "mentions" && !(seconds > 0 && seconds <= YEAR_SECONDS)) {
      throw badInput("Неизвестный срок")
    }
    // Silence for a while doesn't change what is told after it.
    if (until === null || until === "mentions") me.notify_mode = until ?? undefined
    // 3600 becomes a stamp 3,600,000 ms ahead. For null and "mentions" the seconds are 0, so a
    // running silence is lifted as well.
    me.muted_until = until === "forever" ? FOREVER : seconds ? clock.stamp(seconds * 1000) : null
    return keepOwn(app, me)
  })

  // The screens don't look at the clock: they are told when the silence ends.
  clock.everySecond(() => {
    const now = clock.stamp()
    for (const member of store.members.values()) {
      // Stamps are compared as text, which needs them all in one sortable format. Clearing the
      // field keeps the next sweep from reporting the same end again.
      if (member.muted_until && member.muted_until <= now) keepOwn(app, Object.assign(member, { muted_until: null }))
    }
  })

  http.post("/api/chats/:id{[0-9]+}/archive", ({ user, params, body }) => {
    const { chat, me } = enterChat(app, user.id, params.id)
    if (chat.service) throw badInput("Этот чат нельзя убрать в архив")
    me.archived = body.on === true
    // Archiving drops the pin, and taking the chat out of the archive doesn't bring it back.
    if (me.archived) me.pinned_at = null
    return keepOwn(app, me)
  })

  http.patch("/api/chats/:id{[0-9]+}/ttl", ({ user, params, body }): ChatReply => {
    const entry = openChat(app, user.id, params.id)
    const { chat, me } = entry
    // Either side of a direct chat may set the term, a bot chat refuses it, and other types ask
    // for an admin.
    if (chat.type === "bot" || (chat.type !== "direct" && !isAdmin(me))) throw forbidden()
    const seconds = Number(body.ttl)
    if (!Number.isInteger(seconds) || seconds < 0 || seconds > YEAR_SECONDS) throw badInput("Неизвестный срок")
    checkBlocks(app, entry)
    chat.ttl_sec = seconds
    return keepChat(app, entry)
  })

  http.delete("/api/chats/:id{[0-9]+}", ({ user, params }) => {
    const { chat, me } = enterChat(app, user.id, params.id)
    // A channel goes as a whole when its owner deletes it. A group's owner is merely taken out
    // here like other members; removing the group is the job of the destroy route.
    if (chat.type === "direct" || chat.type === "bot") clearChat(app, me)
    else if (chat.type === "channel" && me.role === "owner") removeChat(app, chat)
    else removeFromChat(app, chat, me)
  })

  http.post("/api/chats/:id{[0-9]+}/leave", ({ user, params }) => {
    const { chat, me } = enterChat(app, user.id, params.id)
    if (chat.type !== "group") throw badInput("Выйти можно только из группы")
    removeFromChat(app, chat, me)
  })

  http.post("/api/chats/:id{[0-9]+}/destroy", ({ user, params }) => {
    const { chat, me } = enterChat(app, user.id, params.id)
    if (chat.type !== "group") throw badInput("Это не группа")
    if (me.role !== "owner") throw forbidden("Удалить группу может только владелец")
    if (chat.banned) throw new Failure(403, "Группа заблокирована командой Vellomirk", "CHAT_BANNED")
    removeChat(app, chat)
  })

  // Nothing is announced when setBlock returns a falsy result. The block doesn't depend on a chat:
  // if the two have none, there is just nobody to tell.
  const block = (userId: number, otherId: number, on: boolean) => {
    if (!setBlock(app, userId, otherId, on)) return
    const chat = store.between(userId, otherId)
    if (chat) announceChat(app, chat)
  }
  http.post("/api/users/:id{[0-9]+}/block", ({ user, params }) => block(user.id, Number(params.id), true))
  http.delete("/api/users/:id{[0-9]+}/block", ({ user, params }) => block(user.id, Number(params.id), false))
}
