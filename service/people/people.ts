import type { User } from "../../contract/user.ts"
import type { UserRecord } from "../base/accounts.ts"
import type { Service } from "../base/service.ts"
import { isBlocked } from "./blocks.ts"
import { contactsTable, privacyOf } from "./person-records.ts"

/** What a reader may know of whether somebody is there. */
export function presenceFor(app: Service, readerId: number, userId: number) {
  const hidden = privacyOf(app, userId).last_seen === "nobody" || isBlocked(app, userId, readerId)
  if (hidden && readerId !== userId) return { online: false, last_seen_at: null, seen_hidden: true }
  const online = app.sockets.socketsOf(userId).some((socket) => socket.data.foreground !== false)
  return { online, last_seen_at: app.accounts.users.get(userId)?.last_seen_at ?? null, seen_hidden: false }
}

/** A person as this reader may see them. */
export function personFor(app: Service, readerId: number, user: UserRecord): User {
  return {
    id: user.id,
    username: user.username,
    display_name: user.display_name,
    avatar: user.avatar,
    ...(user.is_bot ? { about: user.about } : { bio: user.about }),
    created_at: user.created_at,
    ...presenceFor(app, readerId, user.id),
    is_bot: user.is_bot ?? false,
    official: user.official ?? false,
    staff: user.staff ?? false,
    premium: app.accounts.isPremium(user),
    identity_pub: user.identity_pub,
    alias: contactsTable(app).get(`${readerId}:${user.id}`)?.alias ?? null,
    face: user.face ?? false,
  }
}
