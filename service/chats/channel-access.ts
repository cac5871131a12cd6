/*
 * Finds channels and their owners, decides which channels can be entered or found, and opens the
 * one that a request names. The guards build on each other: those for administrators and owners
 * call enterChannel first and then look at the role. Each throws or returns the entry with its
 * chat typed as a channel, so handlers can read chat.channel without a check.
 */
import { badInput, forbidden } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import type { Service } from "../base/service.ts"
import { type Entry, openChat } from "./chat-ops.ts"
import type { ChannelRecord, ChatRecord } from "./chat-records.ts"
import { isAdmin } from "./chat-rights.ts"
import { chatStore } from "./chat-store.ts"

export type Channel = ChatRecord & { channel: ChannelRecord }
export const isChannel = (chat: ChatRecord | undefined): chat is Channel => chat?.channel !== undefined

/**
 * Counts on every channel having an owner among its members; without one this throws.
 */
export const channelOwner = (app: Service, chat: ChatRecord): number =>
  chatStore(app)
    .membersOf(chat.id)
    .find(({ role }) => role === "owner")!.user_id

/**
 * An empty username means that a channel has none, so an empty name must not be searched: it would
 * find the first such channel.
 */
export const channelByName = (app: Service, name: string): ChatRecord | undefined =>
  name ? chatStore(app).chats.find((chat) => chat.channel?.username === name) : undefined

/** Whoever wants to may come in. */
export const isPublic = ({ channel }: Channel) => channel.is_public || channel.username !== ""
/** Anybody may find it: a public channel, and one for adults only once it was reviewed. */
export const isOpen = (chat: ChatRecord | undefined): chat is Channel =>
  isChannel(chat) && !chat.banned && isPublic(chat) && (!chat.channel.adult || chat.channel.adult_status === "approved")

type ChannelEntry = Entry & { chat: Channel }

/** The channel that a request names, for somebody who is in it. */
export function enterChannel(app: Service, { user, params }: Call, find = openChat): ChannelEntry {
  const entry = find(app, user.id, params.id)
  const { chat } = entry
  if (!isChannel(chat)) throw badInput("Это не канал")
  // The chat is put in again because the check narrowed the type of this variable, not that of the
  // entry.
  return { ...entry, chat }
}

export function enterAsAdmin(app: Service, call: Call): ChannelEntry {
  const entry = enterChannel(app, call)
  if (!isAdmin(entry.me)) throw forbidden()
  return entry
}

export function enterAsOwner(app: Service, call: Call): ChannelEntry {
  const entry = enterChannel(app, call)
  if (entry.me.role !== "owner") throw forbidden("Это может только владелец канала")
  return entry
}
