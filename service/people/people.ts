import type { User } from "../../contract/user.ts"
import type { UserRecord } from "../base/accounts.ts"
import type { Service } from "../base/service.ts"
import { isBlocked } from "./blocks.ts"
import { contactsTable, placeOf, privacyOf } from "./person-records.ts"

/** What a reader may know of whether somebody is there. */
export function presenceFor(app: Service, readerId: number, userId: number) {
  const hidden = privacyOf(app, userId).last_seen === "nobody" || isBlocked(app, userId, readerId)
  if (hidden && readerId !== userId) return { online: false, last_seen_at: null, seen_hidden: true }
  const online = app.sockets.socketsOf(userId).some((socket) => socket.data.foreground !== false)
  return { online, last_seen_at: app.accounts.users.get(userId)?.last_seen_at ?? null, seen_hidden: false }
}

/** The city in which others find the person now, if the reader may know it. */
export function cityFor(app: Service, readerId: number, userId: number): string | null {
  const { city, city_privacy, current_city, current_city_until } = placeOf(app, userId)
  const isShown =
    readerId === userId ||
    city_privacy === "all" ||
    (city_privacy === "contacts" && contactsTable(app).get(`${userId}:${readerId}`) !== undefined)
  if (!isShown) return null
  return ((current_city_until ?? "") > app.clock.stamp() ? current_city : city) || null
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
    city: cityFor(app, readerId, user.id),
    face: user.face ?? false,
  }
}
