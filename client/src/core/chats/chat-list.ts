import type { Chat } from "@contract/chat.ts"
import type { SocketEvents } from "@contract/events.ts"
import type { User } from "@contract/user.ts"
import { EXCHANGE_BOT } from "../base/config.ts"
import { sameData } from "../base/same-data.ts"

/**
 * The server's copy wins, but for what this device knows better: its own read marks and receipts that came since.
 * A chat that didn't change stays the same object, and its row isn't drawn anew.
 */
export function mergeChat(local: Chat | undefined, server: Chat): Chat {
  if (!local) return server
  const merged = { ...server, delivered_id: Math.max(local.delivered_id ?? 0, server.delivered_id ?? 0) }
  const last = server.last_message
  const localLast = local.last_message
  if (last && localLast?.reads && last.id === localLast.id) {
    const reads = last.reads ?? []
    const missing = localLast.reads.filter((mark) => !reads.some((read) => read.user_id === mark.user_id))
    merged.last_message = { ...last, reads: [...reads, ...missing] }
  }
  const readUpTo = local._readUpTo ?? 0
  if (readUpTo > 0) merged._readUpTo = readUpTo
  if (last && last.id > 0 && readUpTo >= last.id) merged.unread = 0
  return sameData(local, merged) ? local : merged
}

/** Pinned chats first, the latest pin on top; then by last message. */
export function sortChats(chats: readonly Chat[]): Chat[] {
  const text = (chat: Chat) => chat.pinned_at || ""
  return [...chats].sort((a, b) => {
    if (text(a) !== text(b)) return text(a) < text(b) ? 1 : -1
    if (text(a)) return b.id - a.id
    return (b.last_message?.id ?? 0) - (a.last_message?.id ?? 0) || b.id - a.id
  })
}

/** Puts a chat in place of its older copy, or adds it. */
export function putChat(chats: readonly Chat[], chat: Chat): Chat[] {
  const old = chats.find((other) => other.id === chat.id)
  return sortChats([mergeChat(old, chat), ...chats.filter((other) => other !== old)])
}

/** Joins a list that was asked for a while ago; chats that changed since then keep their present state. */
export function mergeChatList(
  chats: readonly Chat[],
  server: readonly Chat[],
  changedSince: (chatId: number) => boolean,
): Chat[] {
  const local = new Map(chats.map((chat) => [chat.id, chat]))
  const next: Chat[] = []
  for (const chat of server) {
    const mine = local.get(chat.id)
    local.delete(chat.id)
    if (!changedSince(chat.id)) next.push(mergeChat(mine, chat))
    else if (mine) next.push(mine)
  }
  for (const chat of local.values()) if (changedSince(chat.id)) next.push(chat)
  return sortChats(next)
}

/** Remembers the order of changes, so that an answer on its way doesn't undo what happened after the question. */
export function createTouchLog() {
  const log = new Map<number, number>()
  let count = 0
  return {
    touch: (chatId: number) => void log.set(chatId, ++count),
    /** The returned function tells whether a chat was touched after this moment. */
    mark() {
      const start = count
      return (chatId: number) => (log.get(chatId) ?? 0) > start
    },
  }
}

/** Like `map`, but the same list when nothing changed: what shows it needs no redraw then. */
export function mapChanged<T>(list: T[], change: (item: T) => T): T[] {
  const next = list.map(change)
  return next.some((item, index) => item !== list[index]) ? next : list
}

export function changeChat(chats: Chat[], chatId: number, change: (chat: Chat) => Chat): Chat[] {
  return mapChanged(chats, (chat) => (chat.id === chatId ? change(chat) : chat))
}

export function markRead(chat: Chat, event: SocketEvents["message:read"], myId: number): Chat {
  const last = chat.last_message
  if (event.user_id === myId) {
    // How much is left in the other topics, "chat:updated" tells.
    if (event.topic_id !== undefined) return chat
    const _readUpTo = Math.max(chat._readUpTo ?? 0, ...event.message_ids)
    return { ...chat, _readUpTo, unread: last && last.id > 0 && _readUpTo >= last.id ? 0 : chat.unread }
  }
  if (!last || !event.message_ids.includes(last.id) || last.reads?.some((mark) => mark.user_id === event.user_id)) {
    return chat
  }
  const mark = { user_id: event.user_id, read_at: event.read_at }
  return { ...chat, last_message: { ...last, reads: [...(last.reads ?? []), mark] } }
}

export function markDelivered(chat: Chat, upTo: number): Chat {
  return upTo > (chat.delivered_id ?? 0) ? { ...chat, delivered_id: upTo } : chat
}

export function applyPresence<T extends User>(user: T, event: SocketEvents["presence"]): T {
  if (user.id !== event.user_id) return user
  const next = { ...user, online: event.online }
  if (event.seen_hidden !== undefined) next.seen_hidden = event.seen_hidden
  next.last_seen_at = event.seen_hidden ? null : (event.last_seen_at ?? user.last_seen_at)
  return next
}

export function applyPresenceToChat(chat: Chat, event: SocketEvents["presence"]): Chat {
  const members = chat.members && mapChanged(chat.members, (member) => applyPresence(member, event))
  const peer = chat.peer && applyPresence(chat.peer, event)
  return members === chat.members && peer === chat.peer ? chat : { ...chat, members, peer }
}

/** By its username, which nobody else can have: a name anybody gives their own bot. */
export const isExchangeBot = ({ type, peer }: Chat) => type === "bot" && peer?.username === EXCHANGE_BOT.botUsername

export const findBotChat = (chats: readonly Chat[]): Chat | null => chats.find(isExchangeBot) ?? null
