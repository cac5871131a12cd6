import { randomBytes } from "node:crypto"
import type { ChannelCategory, DiscoverReply } from "../../contract/channels.ts"
import type { ChatReply, FoundChat, ResolvedChatReply } from "../../contract/chat.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { dropFile, fileUrl, keepFile } from "../base/files.ts"
import { nameOf, textOf } from "../base/input.ts"
import { photoLimit, readPhoto } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"
import { type Channel, channelByName, enterAsAdmin, enterAsOwner, isOpen } from "./channel-access.ts"
import { keepChat } from "./chat-ops.ts"
import type { ChannelRecord, ChatRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"
import { startReview } from "./moderation.ts"
import { createChat } from "./new-chats.ts"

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
const USERNAME = /^[a-z][a-z0-9_]{4,31}$/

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
    (chat) => isOpen(chat) && (chat.name.toLowerCase().includes(text) || chat.channel.username.includes(text)),
  )
  return found.slice(0, 20).map((chat) => foundChat(app, chat))
}

/** Channels themselves: finding them, making them and their settings. */
export function channels(app: Service) {
  const { http, accounts } = app
  const store = chatStore(app)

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
      (chat) => isOpen(chat) && (!query.category || chat.channel.category === query.category),
    )
    const chats = found.map((chat) => ({ ...foundChat(app, chat), member: Boolean(store.member(chat.id, user.id)) }))
    return { categories: CATEGORIES, chats: chats.sort((a, b) => b.members_count - a.members_count).slice(0, 100) }
  })

  http.post(
    "/api/channels",
    ({ user, body }): ChatReply => {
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
      return keepChat(app, { chat, me: store.member(chat.id, user.id)! })
    },
    { hasEnded: ({ chat }: ChatReply) => !store.chats.get(chat.id) },
  )

  http.patch(
    "/api/channels/:id{[0-9]+}",
    async (call): Promise<ChatReply> => {
      const { form } = call
      if (!form) throw badInput("Пустая форма")
      const photo = form.get("avatar")
      const bytes = photo instanceof File ? await readPhoto(photo) : null
      const entry = enterAsAdmin(app, call)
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
      Object.assign(chat, { name, about })
      if (bytes || text("remove_avatar") === "true") {
        dropFile(app.state, chat.avatar)
        chat.avatar = bytes && fileUrl(keepFile(app.state, bytes))
      }
      const isNew = wantsAdult === "true" && chat.channel.adult_status !== "approved"
      chat.channel = next
      if (isNew) startReview(app, chat)
      return keepChat(app, entry)
    },
    { limit: photoLimit() },
  )

  http.post("/api/channels/:id{[0-9]+}/invite/reset", (call): ChatReply => {
    const entry = enterAsOwner(app, call)
    entry.chat.invite_code = randomBytes(12).toString("base64url")
    return keepChat(app, entry)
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
    // Without the link only a member learns that there is such a group.
    if (!chat || chat.banned || !(member || isOpen(chat) || (invite && chat.invite_code === invite))) {
      throw notFound(username ? "Такого @имени нет" : "Ссылка больше не работает")
    }
    return { chat: foundChat(app, chat), member: member !== undefined }
  })
}
