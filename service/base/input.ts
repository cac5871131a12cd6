import type { SealedKeyEntry } from "../../contract/chat.ts"
import { badInput } from "./failure.ts"

/** Text without surrounding blanks, within the length; fails when it is blank and has to be there. */
export function textOf(value: unknown, what: string, max: number, required = true): string {
  // A form sends each line end as two characters.
  const text = typeof value === "string" ? value.replaceAll("\r\n", "\n").trim() : ""
  if (!text && required) throw badInput(`Введите ${what}`)
  if (text.length > max) throw badInput(`Слишком длинно: ${what} — до ${max} символов`)
  return text
}

/** A name as it is looked for: "@Anna " is "anna". */
export const nameOf = (value: unknown): string =>
  String(value ?? "")
    .trim()
    .toLowerCase()
    .replace(/^@/, "")

const SEALED = /^[A-Za-z0-9+/]+={0,2}$/

export const isSealed = (value: unknown): value is string => typeof value === "string" && SEALED.test(value)

export function keysOf(value: unknown): (SealedKeyEntry & { key_version: number })[] {
  if (!Array.isArray(value)) throw badInput("Нет ключей шифрования")
  return value.map((entry: Partial<SealedKeyEntry> | null) => {
    const version = entry?.key_version ?? 1
    if (!isSealed(entry?.sealed_key) || !Number.isInteger(version) || version < 1) throw badInput("Ключ повреждён")
    return { user_id: Number(entry.user_id), sealed_key: entry.sealed_key, key_version: version }
  })
}

/** Every one of these people gets a key, and nobody else does. */
export function keysForExactly(keys: SealedKeyEntry[], userIds: Iterable<number>): boolean {
  const wanted = new Set(userIds)
  return keys.length === wanted.size && new Set(keys.map((key) => key.user_id)).size === wanted.size
    ? keys.every((key) => wanted.has(key.user_id))
    : false
}
