/** What the kit reads of a user, a chat's other side or a chat drawn as a face. */
export interface Face {
  display_name?: string | null
  name?: string | null
  username?: string | null
  avatar?: string | null
  /** The saved-messages chat. */
  saved?: boolean
  is_bot?: boolean
  staff?: boolean
  official?: boolean
  premium?: boolean
}

export const shownName = (face: Face | null | undefined) => face?.display_name || face?.name || face?.username || "?"

/** Of the other side, in a sentence. */
export const peerName = (user: Pick<Face, "display_name" | "username"> | null | undefined) =>
  user?.display_name || (user?.username ? `@${user.username}` : "Собеседник")

export function nameHue(name: string): number {
  let hue = 0
  for (const character of name) hue = (hue * 31 + character.charCodeAt(0)) % 360
  return hue
}

export function isOfficial(face: Face | null | undefined): boolean {
  return Boolean(face?.staff || face?.official) || /^(vellomirk|vellomrk)/i.test(face?.username ?? "")
}

/** First letters of the first and the last word; a name that begins with a sign or an emoji keeps that alone. */
export function initialsOf(name: string): string {
  const words = name.split(/[\s\-_.]+/).filter((word) => /[\p{L}\p{N}]/u.test(word))
  if (words.length === 0) return [...new Intl.Segmenter().segment(name.trim())][0]?.segment ?? "?"
  const letter = (word: string) => /[\p{L}\p{N}]/u.exec(word)![0]
  const [first, last] = [words[0]!, words.at(-1)!]
  return (words.length > 1 ? letter(first) + letter(last) : letter(first)).toLocaleUpperCase("ru")
}
