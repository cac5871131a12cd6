import type { User } from "@contract/user.ts"

// Behind a word character it is an address or part of a name.
const NAME = /(?<!\w)@([a-z]\w{3,31})(?!\w)/gi
const ALL = /(?<![a-z0-9_а-яё])@(все|all)(?![a-z0-9_а-яё])/i
const TYPED = /(?:^|\s)@([a-z0-9_а-яё]{0,32})$/i
const MOST = 8

export type Mentioned = Pick<User, "username" | "display_name" | "avatar"> & { id: number | "all" }

/** Everybody at once. */
export const MENTION_ALL_ENTRY: Mentioned = { id: "all", username: "все", display_name: "Все участники" }

/** Ids of the users whose @name stands in the text, in its order. The server can't read it, and tells them by these. */
export function mentionIds(text: string, users: Pick<User, "id" | "username">[]): number[] {
  const ids = new Map(users.map(({ id, username }) => [username.toLowerCase(), id]))
  const found = [...text.matchAll(NAME)].map(([, name]) => ids.get(name!.toLowerCase()))
  return [...new Set(found.filter((id) => id !== undefined))]
}

export const mentionsAll = (text: string): boolean => ALL.test(text)

/** The name that is being typed before the caret, and where its "@" stands. */
export function mentionQuery(text: string, caret: number): { query: string; from: number } | null {
  const [, query] = TYPED.exec(text.slice(0, caret)) ?? []
  return query === undefined ? null : { query: query.toLowerCase(), from: caret - query.length - 1 }
}

/** Who may be meant, by the beginning of the @name or of a word of the name. */
export function mentionSuggestions<T extends Mentioned>(members: T[], query: string): T[] {
  const isMeant = ({ username, display_name }: T) =>
    username !== "" &&
    [username, ...(display_name ?? "").split(/\s+/)].some((word) => word.toLowerCase().startsWith(query))
  return members.filter(isMeant).slice(0, MOST)
}
