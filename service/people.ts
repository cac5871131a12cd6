import type { User } from "../contract/user.ts"
import type { UserRecord } from "./accounts.ts"
import type { Service } from "./service.ts"

/** A person as this reader may see them. */
export function personFor({ accounts, sockets }: Service, _readerId: number, user: UserRecord): User {
  return {
    id: user.id,
    username: user.username,
    display_name: user.display_name,
    avatar: user.avatar,
    about: user.about,
    created_at: user.created_at,
    online: sockets.isOnline(user.id),
    last_seen_at: user.last_seen_at,
    is_bot: user.is_bot ?? false,
    official: user.official ?? false,
    staff: user.staff ?? false,
    premium: accounts.isPremium(user),
    identity_pub: user.identity_pub,
  }
}
