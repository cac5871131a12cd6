/*
 * Finds people and bots and describes them to the one who asks. The search routes share one ranked
 * lookup and then split or filter its result by is_bot, while others start from contacts, blocks,
 * an exact name or an id. Accounts mostly leave through personFor, which takes the asker's id as
 * well, so one person may look different to different readers.
 */
import type { BotsFoundReply, ResolvedUserReply, SearchReply, UserReply, UsersReply } from "../../contract/user.ts"
import type { UserRecord } from "../base/accounts.ts"
import { notFound } from "../base/failure.ts"
import { nameOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { findChannels } from "../chats/channels.ts"
import { blockedBy } from "../people/blocks.ts"
import { personFor } from "../people/people.ts"
import { contactsOf } from "../people/person-records.ts"

const FOUND_MAX = 30

export function users(app: Service) {
  const { http, accounts } = app

  /** People and bots whose name holds the text; exact names and beginnings first. */
  const search = (asker: UserRecord, query = ""): UserRecord[] => {
    const text = nameOf(query)
    // One character would match far too much, so shorter texts find nothing.
    if (text.length < 2) return []
    // For "ann", the name "ann" ranks 0, "anna" 1 and "joann" 2. A match in the display name alone
    // also ranks 2.
    const rank = ({ username }: UserRecord) => (username === text ? 0 : username.startsWith(text) ? 1 : 2)
    // Sorting comes before the cut, so the best matches are among those kept.
    return accounts.users
      .filter(
        (user) => user !== asker && (user.username.includes(text) || user.display_name.toLowerCase().includes(text)),
      )
      .sort((a, b) => rank(a) - rank(b))
      .slice(0, FOUND_MAX)
  }

  http.get("/api/users", ({ user, query }): UsersReply => {
    // Without a text to search for, the same route lists the asker's contacts.
    if (query.q) {
      const people = search(user, query.q).filter((person) => !person.is_bot)
      return { users: people.map((person) => personFor(app, user.id, person)) }
    }
    const people = contactsOf(app)(user.id).flatMap(({ user_id }) => accounts.users.get(user_id) ?? [])
    return { users: people.map((person) => personFor(app, user.id, person)) }
  })

  http.get("/api/search", ({ user, query }): SearchReply => {
    const found = search(user, query.q)
    // Both lists come from one search, so together they hold at most FOUND_MAX. Boolean() lets a
    // missing is_bot count as a person.
    const records = (bots: boolean) =>
      found.filter((person) => Boolean(person.is_bot) === bots).map((person) => personFor(app, user.id, person))
    return { users: records(false), bots: records(true), chats: findChannels(app, nameOf(query.q)) }
  })

  http.get("/api/bots/find", ({ user, query }): BotsFoundReply => {
    const bots = search(user, query.q).filter((person) => person.is_bot)
    return {
      bots: bots.map(({ id, username, display_name, about }) => ({ user_id: id, username, name: display_name, about })),
    }
  })

  http.get("/api/users/resolve", ({ user, query }): ResolvedUserReply => {
    const person = accounts.byUsername(nameOf(query.username))
    if (!person) throw notFound("Такого @имени нет")
    return { user: personFor(app, user.id, person) }
  })

  http.get("/api/users/:id{[0-9]+}", ({ user, params }): UserReply => {
    const id = Number(params.id)
    const person = accounts.users.get(id)
    if (person) return { user: personFor(app, user.id, person) }
    // What they wrote can only be opened with their key.
    const gone = accounts.departed.get(id)
    if (!gone) throw notFound("Пользователь не найден")
    // Just the id and the public key remain of a departed account; the display name is a fixed
    // label.
    return { user: { id, username: "", display_name: "Удалённый аккаунт", identity_pub: gone.identity_pub } }
  })

  http.get("/api/me/blocks", ({ user }): UsersReply => {
    // Blocked ids without an account any more are left out.
    const people = blockedBy(app, user.id).flatMap((id) => accounts.users.get(id) ?? [])
    return { users: people.map((person) => personFor(app, user.id, person)) }
  })
}
