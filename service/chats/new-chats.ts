/*
 * Builds the rows behind a new chat: the chat itself, its members and the keys sealed for them.
 * createChat writes the chat first and then adds people through addMember, and botChat uses it
 * when the two have no chat yet. reachable is the check to make before somebody is given a key.
 */
import type { SealedKeyEntry } from "../../contract/chat.ts"
import type { UserRecord } from "../base/accounts.ts"
import { forbidden, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { isBlocked } from "../people/blocks.ts"
import type { ChatRecord, MemberRecord } from "./chat-records.ts"
import { chatStore } from "./chat-store.ts"

export function addMember(app: Service, chat: ChatRecord, userId: number, more?: Partial<MemberRecord>): MemberRecord {
  // The newcomer's read mark starts at the chat's last message, so earlier ones don't count as
  // unread. The fields in "more" come last and can override this or any other default.
  const last = chatStore(app).lineOf(chat.id).at(-1)?.id ?? 0
  return chatStore(app).members.put({
    id: `${chat.id}:${userId}`,
    chat_id: chat.id,
    user_id: userId,
    role: "member",
    read_to: last,
    delivered_to: 0,
    cleared_to: 0,
    joined_at: app.clock.stamp(),
    ...more,
  })
}

/** Keeps what a member sealed for others. A key that somebody already has is never replaced. */
export function keepKeys(
  app: Service,
  chat: ChatRecord,
  from: number,
  keys: (SealedKeyEntry & { key_version: number })[],
) {
  const store = chatStore(app)
  for (const { user_id, sealed_key, key_version } of keys) {
    const id = `${chat.id}:${key_version}`
    // One row holds the keys of one version, by recipient. Chat 5 with version 2 has the row
    // "5:2", and a second key for the same person in it is dropped without an error.
    const row = store.keys.get(id) ?? { id, chat_id: chat.id, version: key_version, sealed: {} }
    row.sealed[user_id] ??= { from_user_id: from, sealed_key }
    store.keys.put(row)
  }
}

export function createChat(
  app: Service,
  chat: Pick<ChatRecord, "type" | "name"> & Partial<ChatRecord>,
  members: (Partial<MemberRecord> & { user_id: number })[],
): ChatRecord {
  // The caller's fields override the defaults above them, but not the id, which comes last. Direct
  // chats and groups start at key version 1, other types at 0.
  const row = chatStore(app).chats.put({
    created_at: app.clock.stamp(),
    key_version: chat.type === "direct" || chat.type === "group" ? 1 : 0,
    pinned: [],
    ...chat,
    id: app.state.nextId("chats"),
  })
  for (const { user_id, ...more } of members) addMember(app, row, user_id, more)
  return row
}

/** Somebody who can be given the key of a chat with this person. */
export function reachable(app: Service, userId: number, otherId: number): UserRecord {
  const other = app.accounts.users.get(otherId)
  if (!other) throw notFound("Пользователь не найден")
  // Asks whether the other person has blocked this one; the reverse isn't checked here.
  if (isBlocked(app, otherId, userId)) throw forbidden("Пользователь ограничил переписку с вами")
  return other
}

/** The chat with a bot, made at its first use. */
export function botChat(app: Service, userId: number, bot: UserRecord, service?: string): ChatRecord {
  // An existing chat is returned as it is, so "service" has an effect at the first use alone.
  const known = chatStore(app).between(userId, bot.id)
  if (known) return known
  const people = [{ user_id: userId }, { user_id: bot.id }]
  return createChat(app, { type: "bot", name: bot.display_name, service }, people)
}
