import type { PostAccess } from "@contract/message.ts"
import { readJson, writeKey } from "@/core/base/storage.ts"

/** What failed to go out and is shown nowhere else: a new message, or the new text of an old one. */
export interface Unsent {
  /** Idempotency key of the next try: the server may have the message, and only its answer was lost. */
  key: string
  text: string
  /** Id of the message that it changes. */
  edited?: number
  /** Id of the message that it answers. */
  reply?: number
  access?: PostAccess | null
}

// The account's wipe removes everything that begins like a draft.
const keyOf = (chatId: number) => `vm_draft_unsent_${chatId}`

/** Oldest first. */
export function getUnsent(chatId: number): Unsent[] {
  const kept = readJson<Unsent[]>(keyOf(chatId))
  return Array.isArray(kept) ? kept : []
}

export const setUnsent = (chatId: number, unsent: Unsent[]) =>
  void writeKey(keyOf(chatId), unsent.length ? JSON.stringify(unsent) : null)
