import type { Chat } from "../../contract/chat.ts"
import type { SocketEvents } from "../../contract/events.ts"
import type { SessionRecord } from "../base/accounts.ts"
import { serverTime } from "../base/clock.ts"
import { Failure, forbidden, notFound } from "../base/failure.ts"
import { dropFile } from "../base/files.ts"
import type { Service } from "../base/service.ts"
import { isBlocked } from "../people/blocks.ts"
import type { ChatRecord, Draft, MemberRecord, MessageRecord } from "./chat-records.ts"
import { isAdmin, may } from "./chat-rights.ts"
import { type ChatStore, chatStore } from "./chat-store.ts"
import { chatFor, messageFor } from "./chat-views.ts"
import { dropLog } from "./group-log.ts"
import { isMuted, pushMessage } from "./message-push.ts"
import { dropScheduledOf } from "./scheduled-records.ts"

export interface Entry {
  store: ChatStore
  chat: ChatRecord
  /** The caller's membership. */
  me: MemberRecord
}

/** The chat for one of its members; for everybody else it doesn't exist. */
export function enterChat(app: Service, userId: number, chatId: unknown): Entry {
  const store = chatStore(app)
  const me = store.member(Number(chatId), userId)
  const chat = me && store.chats.get(me.chat_id)
  if (!me || !chat) throw notFound("Чат не найден")
  return { store, chat, me }
}

/** The same where something is read or written: nobody does either in a banned chat. */
export function openChat(app: Service, userId: number, chatId: unknown): Entry {
  const entry = enterChat(app, userId, chatId)
  if (entry.chat.banned) throw new Failure(403, "Чат заблокирован командой Vellomirk", "CHAT_BANNED")
  return entry
}

/** Between two people of whom one has blocked the other nothing passes any more, in neither direction. */
export function checkBlocks(app: Service, { store, chat, me }: Entry) {
  if (chat.type !== "direct") return
  for (const { user_id } of store.membersOf(chat.id)) {
    if (isBlocked(app, me.user_id, user_id)) throw forbidden("Вы заблокировали этого пользователя")
    if (isBlocked(app, user_id, me.user_id)) throw forbidden("Пользователь ограничил переписку с вами")
  }
}

/** Whether the member may say anything here, on whatever way it gets to the others. */
export function checkMayWrite(app: Service, entry: Entry) {
  const { chat, me } = entry
  if (chat.type === "channel" && !isAdmin(me)) throw forbidden("В канале пишут только администраторы")
  if (!may(chat, me, "send")) throw forbidden("Писать в этой группе могут только администраторы")
  checkBlocks(app, entry)
}

export function openMessage(app: Service, userId: number, messageId: unknown): Entry & { message: MessageRecord } {
  const message = chatStore(app).message(Number(messageId))
  const member = message && chatStore(app).member(message.chat_id, userId)
  if (!message || !member || !chatStore(app).sees(member, message)) throw notFound("Сообщение не найдено")
  return { ...openChat(app, userId, message.chat_id), message }
}

/** Sends everybody in a chat, or these members of one, an event as each of them sees it. */
export function announce<Name extends keyof SocketEvents>(
  app: Service,
  to: ChatRecord | MemberRecord[],
  event: Name,
  viewFor: (viewer: MemberRecord) => SocketEvents[Name],
) {
  const members = Array.isArray(to) ? to : chatStore(app).membersOf(to.id)
  const viewers = new Map(members.map((member) => [member.user_id, member]))
  app.sockets.sendTo(viewers.keys(), event, (userId) => viewFor(viewers.get(userId)!))
}

/** Everybody's list shows the chat as it is now; out of the list it stays for those who deleted it. */
export function announceChat(app: Service, chat: ChatRecord) {
  const listed = chatStore(app)
    .membersOf(chat.id)
    .filter((member) => !member.hidden)
  announce(app, listed, "chat:updated", (viewer) => chatFor(app, viewer))
}

/** Keeps a change of the chat and shows it to everybody in it. */
export function keepChat(app: Service, { chat, me }: Pick<Entry, "chat" | "me">): { chat: Chat } {
  chatStore(app).chats.put(chat)
  announceChat(app, chat)
  return { chat: chatFor(app, me) }
}

/** Keeps a change of the member's own view of the chat and shows it in all their tabs. */
export function keepOwn(app: Service, member: MemberRecord): { chat: Chat } {
  chatStore(app).members.put(member)
  const chat = chatFor(app, member)
  // A late read mark must not bring a deleted chat back into the list.
  if (!member.hidden) app.sockets.sendTo(member.user_id, "chat:updated", () => chat)
  return { chat }
}

/** Stores a message and tells the members: first the message, then what it changes in their lists. */
export function postMessage(app: Service, chat: ChatRecord, senderId: number, draft: Draft): MessageRecord {
  const store = chatStore(app)
  const now = app.clock.now()
  const message = store.addMessage({
    meta: {},
    reads: [],
    reactions: [],
    ...draft,
    chat_id: chat.id,
    sender_id: senderId,
    created_at: serverTime(now),
    expires_at: chat.ttl_sec ? serverTime(now + chat.ttl_sec * 1000) : undefined,
  })
  for (const member of store.membersOf(chat.id)) {
    const returns = member.archived && member.user_id !== senderId && !isMuted(app, member)
    if (!member.hidden && !returns) continue
    member.hidden = false
    if (returns) member.archived = false
    store.members.put(member)
  }
  announce(app, chat, "message:new", (viewer) => messageFor(app, viewer, message))
  announceChat(app, chat)
  pushMessage(app, chat, message)
  return message
}

/** Takes messages away for everybody. */
export function removeMessages(app: Service, chat: ChatRecord, messages: MessageRecord[]) {
  const store = chatStore(app)
  for (const message of messages) {
    store.removeMessage(message)
    dropFile(app.state, message.file)
    if (!chat.pinned.includes(message.id)) continue
    chat.pinned = chat.pinned.filter((id) => id !== message.id)
    store.chats.put(chat)
  }
}

/** A device that doesn't come for so long may never come. */
export const DEVICES_MS = 7 * 86_400_000

/**
 * This person needs the file no more, or has it on this one device. It goes with the last one who had to fetch it: until
 * then the server may hold the only copy for somebody.
 */
export function releaseFile(app: Service, message: MessageRecord, userId: number, sessionId?: string) {
  const { awaiting, devices = [] } = message
  if (!message.file || !awaiting) return
  const isLate = message.created_at <= app.clock.stamp(-DEVICES_MS)
  const people = awaiting.filter((id) => id !== userId)
  const rest = devices.filter((id) => {
    const session = app.accounts.sessions.get(id)
    return session && !isLate && (sessionId ? id !== sessionId : session.user_id !== userId)
  })
  if (people.length === awaiting.length && rest.length === devices.length) return
  const isDone = people.length + rest.length === 0
  const store = chatStore(app)
  message.awaiting = people
  message.devices = rest
  if (isDone) {
    dropFile(app.state, message.file)
    message.file = undefined
    message.meta = { ...message.meta, purged: true }
  }
  store.saveMessage(message)
  if (!isDone) return
  const chat = store.chats.get(message.chat_id)!
  announce(app, chat, "message:purged", () => ({ chat_id: chat.id, message_id: message.id }))
}

/** A member who has gone will fetch nothing any more. */
function releaseAll(app: Service, member: MemberRecord) {
  for (const message of chatStore(app).lineOf(member.chat_id)) releaseFile(app, message, member.user_id)
}

/** A device that is signed out fetches nothing; its owner may still do so on another one. */
export function releaseDevice(app: Service, { id, user_id }: SessionRecord) {
  const store = chatStore(app)
  for (const { chat_id } of store.membershipsOf(user_id)) {
    for (const message of store.lineOf(chat_id)) if (message.devices?.includes(id)) releaseFile(app, message, 0, id)
  }
}

/** Ends a chat for everybody, with its messages and files. */
export function removeChat(app: Service, chat: ChatRecord) {
  announce(app, chat, "chat:removed", () => ({ chat_id: chat.id }))
  removeMessages(app, chat, [...chatStore(app).lineOf(chat.id)])
  dropFile(app.state, chat.avatar)
  dropLog(app, chat.id)
  chatStore(app).removeChat(chat)
}

/** Somebody leaves a group or a channel, or is made to. */
export function removeFromChat(app: Service, chat: ChatRecord, leaver: MemberRecord) {
  const store = chatStore(app)
  const rest = store.membersOf(chat.id).filter((member) => member !== leaver)
  const heir = rest.find((member) => member.role === "admin") ?? rest[0]
  // Readers of a channel don't come to lead it.
  const isLeft = chat.type === "channel" && leaver.role === "owner" && heir?.role !== "admin"
  if (!heir || isLeft) return removeChat(app, chat)
  releaseAll(app, leaver)
  store.removeMember(leaver)
  if (leaver.role === "owner") {
    heir.role = "owner"
    heir.rights = undefined
    store.members.put(heir)
  }
  if (chat.type === "group") chat.rekey = true
  if (leaver.sub_until) chat.left_subs = { ...chat.left_subs, [leaver.user_id]: leaver.sub_until }
  store.chats.put(chat)
  app.sockets.sendTo(leaver.user_id, "chat:removed", () => ({ chat_id: chat.id }))
  announceChat(app, chat)
}

/** Takes a direct or bot chat out of one person's list, with what was written so far and what would still go out. */
export function clearChat(app: Service, member: MemberRecord) {
  const store = chatStore(app)
  releaseAll(app, member)
  dropScheduledOf(app, member)
  const last = store.lineOf(member.chat_id).at(-1)?.id ?? 0
  Object.assign(member, { cleared_to: last, read_to: last, hidden: true, pinned_at: null, archived: false })
  store.members.put(member)
  app.sockets.sendTo(member.user_id, "chat:removed", () => ({ chat_id: member.chat_id }))
}

/** An account ends: it leaves its groups; what it wrote to others stays with them. */
export function leaveAllChats(app: Service, userId: number) {
  const store = chatStore(app)
  for (const member of store.membershipsOf(userId)) {
    const chat = store.chats.get(member.chat_id)!
    if (chat.saved) removeChat(app, chat)
    else if (chat.type === "direct" || chat.type === "bot") clearChat(app, member)
    else removeFromChat(app, chat, member)
  }
}
