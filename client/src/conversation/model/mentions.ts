import type { User } from "@contract/user.ts"

// Behind a word character it is an address or part of a name.
const NAME = /(?<!\w)@([a-z]\w{3,31})(?!\w)/gi

/** Ids of the users whose @name stands in the text, in its order. The server can't read it, and tells them by these. */
export function mentionIds(text: string, users: Pick<User, "id" | "username">[]): number[] {
  const ids = new Map(users.map(({ id, username }) => [username.toLowerCase(), id]))
  const found = [...text.matchAll(NAME)].map(([, name]) => ids.get(name!.toLowerCase()))
  return [...new Set(found.filter((id) => id !== undefined))]
}
