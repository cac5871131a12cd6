import type { User } from "@contract/user.ts"

/** "Анна", "Анна и Борис", "Анна, Борис и ещё 2". */
export function joinNames(people: User[]): string {
  const names = people.map(({ display_name, username }) => display_name || username).filter(Boolean)
  if (names.length < 3) return names.join(" и ")
  return `${names.slice(0, 2).join(", ")} и ещё ${names.length - 2}`
}
