import type { SealedKeyEntry } from "../../contract/chat.ts"
import { badInput, Failure, forbidden } from "../base/failure.ts"
import type { Call } from "../base/http.ts"
import { keysForExactly } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { type Entry, openChat } from "./chat-ops.ts"
import type { ChatRecord } from "./chat-records.ts"
import { type AdminRight, hasRight } from "./chat-rights.ts"
import { personOf } from "./chat-views.ts"
import { noteAction } from "./group-log.ts"
import { addMember, keepKeys } from "./new-chats.ts"

/** The group that a request names, for one of its members. */
export function enterGroup(app: Service, { user, params }: Call): Entry {
  const entry = openChat(app, user.id, params.id)
  if (entry.chat.type !== "group") throw badInput("Это не группа")
  return entry
}

export function needRight({ chat, me }: Entry, right: AdminRight) {
  if (!hasRight(chat, me, right)) throw forbidden()
}

export function needOwner({ me }: Entry) {
  if (me.role !== "owner") throw forbidden("Это может только владелец группы")
}

/** For the group's log. `text` continues the name of who did it; whom it was done to follows. */
export function noteDone(app: Service, { chat, me }: Entry, text: string, ...userIds: number[]) {
  const names = userIds.map((id) => personOf(app, me.user_id, id).display_name).join(", ")
  noteAction(app, chat.id, me.user_id, names ? `${text}: ${names}` : text)
}

/** Only the given switches, and only true or false. */
export function switches(value: unknown, names: readonly string[]): Record<string, boolean> {
  const given = Object.entries(typeof value === "object" && value ? value : {})
  if (given.some(([name, on]) => !names.includes(name) || typeof on !== "boolean")) throw badInput("Неизвестное право")
  return Object.fromEntries(given)
}

/** Takes people into the group. Without the newest key a newcomer reads nothing that is written from now on. */
export function admit(
  app: Service,
  chat: ChatRecord,
  from: number,
  userIds: number[],
  keys: (SealedKeyEntry & { key_version: number })[],
) {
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
