import { randomBytes } from "node:crypto"
import type {
  ChannelCategory,
  ChannelStats,
  DiscoverReply,
  SubscribeReply,
  SubscribersReply,
} from "../../contract/channels.ts"
import type { ChatReply, FoundChat, ResolvedChatReply } from "../../contract/chat.ts"
import type { ServerTime } from "../../contract/common.ts"
import type { MessagesReply } from "../../contract/message.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import type { Call } from "../base/http.ts"
import { nameOf, textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { checkPrice, give, MILLION, take } from "../people/balances.ts"
import { adStats, OWNER_SHARE } from "./channel-records.ts"
import { announceChat, type Entry, enterChat, openChat, openMessage, removeFromChat } from "./chat-ops.ts"
import type { ChannelRecord, ChatRecord, MemberRecord } from "./chat-records.ts"
import { isAdmin, isLocked } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"
import { chatFor, messageFor, personOf, viewsOf } from "./chat-views.ts"
import { startReview } from "./moderation.ts"
import { addMember, createChat } from "./new-chats.ts"

export const CATEGORIES: ChannelCategory[] = [
  ["news", "Новости"],
  ["tech", "Технологии"],
  ["crypto", "Криптовалюты"],
  ["business", "Бизнес"],
  ["education", "Образование"],
  ["games", "Игры"],
  ["humor", "Юмор"],
  ["music", "Музыка"],
  ["sport", "Спорт"],
  ["other", "Другое"],
]
const PHOTO_BYTES = 3 * 1024 * 1024
const USERNAME = /^[a-z][a-z0-9_]{4,31}$/
const SUBSCRIPTION_DAYS = 30

type Channel = ChatRecord & { channel: ChannelRecord }
const isChannel = (chat: ChatRecord | undefined): chat is Channel => chat?.channel !== undefined

export const channelOwner = (app: Service, chat: ChatRecord): number =>
  chatStore(app)
    .membersOf(chat.id)
    .find(({ role }) => role === "owner")!.user_id

export const channelByName = (app: Service, name: string): ChatRecord | undefined =>
  name ? chatStore(app).chats.find((chat) => chat.channel?.username === name) : undefined

const isVisible = ({ banned, channel }: Channel) => !banned && (!channel.adult || channel.adult_status === "approved")
const isPublic = ({ channel }: Channel) => channel.is_public || channel.username !== ""

function foundChat(app: Service, { id, name, avatar, about = "", channel }: ChatRecord): FoundChat {
  const store = chatStore(app)
  const members_count = store.membersOf(id).length
  // How much a group writes is its own affair.
  const posts = channel && store.lineOf(id).filter(({ type }) => type !== "system").length
  const { username = "", adult = false } = channel ?? {}
  return { id, type: channel ? "channel" : "group", name, avatar, about, members_count, username, posts, adult }
}

/** Public channels whose name or @name holds the text. */
export function findChannels(app: Service, text: string): FoundChat[] {
  const found = chatStore(app).chats.filter(
    (chat) =>
      isChannel(chat) &&
      isVisible(chat) &&
      isPublic(chat) &&
      (chat.name.toLowerCase().includes(text) || chat.channel.username.includes(text)),
  )
  return found.slice(0, 20).map((chat) => foundChat(app, chat))
}

export function channels(app: Service) {
  const { http, clock, accounts } = app
  const store = chatStore(app)

  const enter = (call: Call, find = openChat): Entry & { chat: Channel } => {
    const entry = find(app, call.user.id, call.params.id)
    const { chat } = entry
    if (!isChannel(chat)) throw badInput("Это не канал")
    return { ...entry, chat }
  }
  const enterAsAdmin = (call: Call) => {
    const entry = enter(call)
    if (!isAdmin(entry.me)) throw forbidden()
    return entry
  }
  const enterAsOwner = (call: Call) => {
    const entry = enter(call)
    if (entry.me.role !== "owner") throw forbidden("Это может только владелец канала")
    return entry
  }
  const keep = ({ chat, me }: Pick<Entry, "chat" | "me">): ChatReply => {
    store.chats.put(chat)
    announceChat(app, chat)
    return { chat: chatFor(app, me) }
  }
  const usernameOf = (value: unknown, chat?: ChatRecord): string => {
    const username = nameOf(value)
    if (!username) return ""
    if (!USERNAME.test(username)) throw badInput("Ссылка: 5–32 символа, латиница, цифры и _")
    const holder = channelByName(app, username)
    if (accounts.byUsername(username) || (holder && holder !== chat))
      throw new Failure(409, "Эта ссылка уже занята", "TAKEN")
    return username
  }
  const categoryOf = (value: unknown) => (CATEGORIES.some(([key]) => key === value) ? String(value) : "")

  http.get("/api/channels/discover", ({ user, query }): DiscoverReply => {
    const found = store.chats.filter(
      (chat) =>
        isChannel(chat) &&
        isVisible(chat) &&
        isPublic(chat) &&
        (!query.category || chat.channel.category === query.category),
    )
    const chats = found.map((chat) => ({ ...foundChat(app, chat), member: Boolean(store.member(chat.id, user.id)) }))
    return { categories: CATEGORIES, chats: chats.sort((a, b) => b.members_count - a.members_count).slice(0, 100) }
  })

  http.post("/api/channels", ({ user, body }): ChatReply => {
    const channel: ChannelRecord = {
      username: usernameOf(body.username),
      is_public: body.is_public === true,
      category: categoryOf(body.category),
      ads_enabled: false,
      signatures: false,
      comments: false,
      adult: body.adult === true,
      sub_price: 0,
      private_price: 0,
      closed: false,
    }
    const about = textOf(body.about, "описание", 500, false)
    const invite_code = randomBytes(12).toString("base64url")
    const chat = createChat(
      app,
      { type: "channel", name: textOf(body.name, "название", 64), about, invite_code, channel },
      [{ user_id: user.id, role: "owner" }],
    ) as Channel
    if (channel.adult) startReview(app, chat)
    return keep({ chat, me: store.member(chat.id, user.id)! })
  })

  http.patch(
    "/api/channels/:id{[0-9]+}",
    async (call): Promise<ChatReply> => {
      const { form } = call
      if (!form) throw badInput("Пустая форма")
      const photo = form.get("avatar")
      const bytes = photo instanceof File ? new Uint8Array(await photo.arrayBuffer()) : null
      const entry = enterAsAdmin(call)
      const { chat, me } = entry
      const isOwner = me.role === "owner"
      const text = (name: string) => {
        const value = form.get(name)
        return typeof value === "string" ? value : undefined
      }
      const next: ChannelRecord = { ...chat.channel }
      const name = textOf(text("name") ?? chat.name, "название", 64)
      const about = textOf(text("about") ?? chat.about, "описание", 500, false)
      const username = text("username")
      if (username !== undefined && !isOwner) throw forbidden("Ссылку меняет только владелец")
      if (username !== undefined) next.username = usernameOf(username, chat)
      if (text("category") !== undefined) next.category = categoryOf(text("category"))
      for (const flag of ["is_public", "ads_enabled", "signatures", "comments"] as const) {
        if (text(flag) !== undefined) next[flag] = text(flag) === "true"
      }
      const wantsAdult = text("adult")
      if (wantsAdult !== undefined) {
        if (!isOwner) throw forbidden()
        if (String(next.adult) !== wantsAdult && store.membersOf(chat.id).length > 1) {
          throw badInput("Отметку 18+ можно менять, пока в канале нет подписчиков")
        }
        next.adult = wantsAdult === "true"
      }
      for (const price of ["sub_price", "private_price"] as const) {
        const value = text(price)
        if (value === undefined) continue
        const sum = Number(value)
        if (!isOwner || !chat.channel.adult || !(sum >= 0 && sum <= 5000)) throw badInput("Неверная цена")
        next[price] = Math.round(sum * 100) / 100
      }
      if (text("closed") !== undefined && isOwner) next.closed = text("closed") === "true"
      // Only 18+ channels sell anything: what stayed closed could never be paid for. The next time it is reviewed anew.
      if (!next.adult) Object.assign(next, { adult_status: undefined, sub_price: 0, private_price: 0 })
      if (next.sub_price === 0) next.closed = false
      if (bytes && bytes.length > PHOTO_BYTES) throw new Failure(413, "Фото больше 3 МБ", "FILE_TOO_BIG")
      Object.assign(chat, { name, about })
      if (bytes || text("remove_avatar") === "true") {
        dropFile(app.state, chat.avatar)
        chat.avatar = bytes && fileUrl(keepFile(app.state, bytes))
      }
      const isNew = wantsAdult === "true" && chat.channel.adult_status !== "approved"
      chat.channel = next
      if (isNew) startReview(app, chat)
      return keep(entry)
    },
    { limit: PHOTO_BYTES + 64 * 1024 },
  )

  http.post("/api/channels/:id{[0-9]+}/invite/reset", (call): ChatReply => {
    const entry = enterAsOwner(call)
    entry.chat.invite_code = randomBytes(12).toString("base64url")
    return keep(entry)
  })

  // Readers

  const checkAge = ({ channel }: Channel, user: UserRecord) => {
    if (!channel.adult) return
    if (channel.adult_status !== "approved") throw new Failure(403, "Канал ещё на проверке", "ADULT_PENDING")
    if (!user.adult) throw new Failure(403, "Подтвердите, что вам есть 18 лет", "ADULT_CONFIRM")
  }

  http.post("/api/profile/adult-confirm", ({ user }) => void accounts.users.put(Object.assign(user, { adult: true })))

  http.post("/api/channels/:id{[0-9]+}/join", ({ user, params, body }): ChatReply => {
    const chat = store.chats.get(Number(params.id))
    const known = store.member(Number(params.id), user.id)
    if (known) return { chat: chatFor(app, Object.assign(known, { hidden: false })) }
    if (!isChannel(chat) || chat.banned || !(isPublic(chat) || body.invite === chat.invite_code)) {
      throw notFound("Такого канала нет")
    }
    checkAge(chat, user)
    const me = addMember(app, chat, user.id)
    // What was said before is what a reader comes for.
    const read_to = store.lineOf(chat.id).at(-1)?.id ?? 0
    store.members.put(Object.assign(me, { read_to, sub_until: chat.left_subs?.[user.id] }))
    return keep({ chat, me })
  })

  http.post("/api/channels/:id{[0-9]+}/leave", (call) => {
    // A banned one, too.
    const { chat, me } = enter(call, enterChat)
    if (me.role === "owner") throw badInput("Владелец может только удалить канал")
    removeFromChat(app, chat, me)
  })

  http.get("/api/channels/:id{[0-9]+}/subscribers", (call): SubscribersReply => {
    const { chat } = enterAsAdmin(call)
    const text = nameOf(call.query.q)
    const subscribers = store
      .membersOf(chat.id)
      .map(({ user_id, role }) => ({ ...personOf(app, call.user.id, user_id), role }))
      .filter(({ username, display_name }) => `${username}\n${display_name}`.toLowerCase().includes(text))
    return { subscribers: subscribers.slice(0, 200) }
  })

  const other = ({ chat, me }: Entry, userId: unknown): MemberRecord => {
    const member = store.member(chat.id, Number(userId))
    if (!member || member === me) throw notFound("Подписчик не найден")
    return member
  }
  http.post("/api/channels/:id{[0-9]+}/admins", (call): ChatReply => {
    const entry = enterAsOwner(call)
    const { role } = call.body
    if (role !== "admin" && role !== "member") throw badInput("Неизвестная роль")
    store.members.put(Object.assign(other(entry, call.body.user_id), { role }))
    return keep(entry)
  })
  http.delete("/api/channels/:id{[0-9]+}/subscribers/:user{[0-9]+}", (call) => {
    const entry = enterAsOwner(call)
    removeFromChat(app, entry.chat, other(entry, call.params.user))
  })
  http.post("/api/channels/:id{[0-9]+}/owner", (call): ChatReply => {
    const entry = enterAsOwner(call)
    const next = other(entry, call.body.user_id)
    if (next.role !== "admin" || entry.chat.channel.adult) throw badInput("Передать можно только администратору")
    store.members.put(Object.assign(next, { role: "owner" as const }))
    store.members.put(Object.assign(entry.me, { role: "admin" as const }))
    return keep(entry)
  })

  // What costs money

  const ownerOf = (chat: ChatRecord) => channelOwner(app, chat)
  const pay = (chat: ChatRecord, reader: UserRecord, price: number, kind: "subscription" | "post") => {
    const sum = Math.round(price * MILLION)
    take(app, reader.id, { sum, type: "charge", chat_id: chat.id })
    give(app, ownerOf(chat), { sum: Math.round(sum * OWNER_SHARE), type: "payout", kind, chat_id: chat.id })
  }
  /** Their record holds what the channel has earned. */
  const tellOwner = (chat: ChatRecord) => {
    const ownerId = ownerOf(chat)
    app.sockets.sendTo(ownerId, "chat:updated", () => chatFor(app, store.member(chat.id, ownerId)!))
  }

  http.post("/api/channels/:id{[0-9]+}/subscribe", (call): SubscribeReply => {
    const { chat, me } = enter(call)
    const { sub_price, adult } = chat.channel
    if (!adult || !sub_price || isAdmin(me)) throw badInput("Подписка в этом канале сейчас недоступна")
    checkPrice(Math.round(sub_price * MILLION), call.body.expected_price)
    pay(chat, call.user, sub_price, "subscription")
    const until = clock.longer(me.sub_until, SUBSCRIPTION_DAYS * DAY)
    store.members.put(Object.assign(me, { sub_until: until }))
    app.sockets.sendTo(call.user.id, "chat:updated", () => chatFor(app, me))
    tellOwner(chat)
    return { until }
  })

  http.post("/api/messages/:id{[0-9]+}/unlock", ({ user, params, body }): MessagesReply => {
    const { chat, me, message } = openMessage(app, user.id, params.id)
    const price = (message.meta.access?.price ?? 0) / MILLION
    const { album } = message.meta
    const parts = album
      ? store.lineOf(chat.id).filter(({ meta, sender_id }) => meta.album === album && sender_id === message.sender_id)
      : [message]
    if (isLocked(chat, me, message, clock.stamp())) {
      if (!price) throw badInput("Этот пост открывает подписка")
      checkPrice(Math.round(price * MILLION), body.expected_price)
      pay(chat, user, price, "post")
      for (const part of parts) {
        part.unlocked_by = [...(part.unlocked_by ?? []), user.id]
        store.saveMessage(part)
        app.sockets.sendTo(user.id, "message:edited", () => messageFor(app, me, part))
      }
      // Their list and the pinned posts show it too.
      app.sockets.sendTo(user.id, "chat:updated", () => chatFor(app, me))
      tellOwner(chat)
    }
    return { messages: parts.map((part) => messageFor(app, me, part)) }
  })

  // The screens don't look at the clock: they are told when a subscription ends.
  clock.everySecond(() => {
    const now = clock.stamp()
    for (const member of store.members.values()) {
      if (!member.sub_until || member.sub_until > now) continue
      store.members.put(Object.assign(member, { sub_until: null }))
      app.sockets.sendTo(member.user_id, "chat:updated", () => chatFor(app, member))
    }
  })

  http.get("/api/channels/:id{[0-9]+}/stats", (call): ChannelStats => {
    const { chat } = enterAsAdmin(call)
    const members = store.membersOf(chat.id)
    const posts = store.lineOf(chat.id).filter(({ type }) => type !== "system")
    const views = posts.flatMap(({ seen_at = {} }) => Object.entries(seen_at))
    const readersSince = (days: number) => {
      const start = clock.stamp(-days * DAY)
      return new Set(views.filter(([, at]) => at >= start).map(([userId]) => userId)).size
    }
    const perDay = (times: ServerTime[]) => {
      const days = new Map<string, number>()
      for (const day of times.map((at) => at.slice(0, 10))) days.set(day, (days.get(day) ?? 0) + 1)
      return [...days].map(([day, n]) => ({ day, n }))
    }
    const reach_30d = readersSince(30)
    return {
      subscribers: members.length,
      online: members.filter(({ user_id }) => app.sockets.isOnline(user_id)).length,
      avg_views: posts.length ? Math.round(views.length / posts.length) : 0,
      err: members.length ? Math.round((reach_30d / members.length) * 100) : 0,
      reach_7d: readersSince(7),
      reach_30d,
      posts: posts.length,
      total_views: views.length,
      views_by_day: perDay(views.map(([, at]) => at)),
      growth: perDay(members.map(({ joined_at = chat.created_at }) => joined_at)),
      ads: adStats(app, chat.id),
      recent: posts
        .slice(-10)
        .reverse()
        .map((post) => ({
          id: post.id,
          preview: post.content.slice(0, 80),
          created_at: post.created_at,
          views: viewsOf(post),
        })),
      share_url: chat.channel.username ? `/c/${chat.channel.username}` : `/join/${chat.invite_code}`,
    }
  })

  // A group by its link, too.
  http.get("/api/channels/resolve", ({ user, query }): ResolvedChatReply => {
    const { invite, username, id } = query
    const chat = invite
      ? store.chats.find(({ invite_code }) => invite_code === invite)
      : username
        ? channelByName(app, nameOf(username))
        : store.chats.get(Number(id))
    const member = chat && store.member(chat.id, user.id)
    const isOpen = isChannel(chat) && isVisible(chat) && isPublic(chat)
    // Without the link only a member learns that there is such a group.
    if (!chat || chat.banned || !(member || isOpen || (invite && chat.invite_code === invite))) {
      throw notFound(username ? "Такого @имени нет" : "Ссылка больше не работает")
    }
    return { chat: foundChat(app, chat), member: member !== undefined }
  })
}
