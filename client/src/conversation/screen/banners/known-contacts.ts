import type { ContactsReply } from "@contract/user.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"

const KEEP_MS = 600_000

let known: ReadonlySet<number> = new Set()
let until = 0
/** Rises with each account: an answer for the one before is nobody's business. */
let account = 0

onAccountWipe(() => {
  known = new Set()
  until = 0
  account++
})

/** Never fails: without an answer the last known contacts count. */
export async function knownContactIds(): Promise<ReadonlySet<number>> {
  if (Date.now() < until) return known
  const asked = account
  try {
    const { contacts } = await api<ContactsReply>("/api/contacts")
    if (asked !== account) return new Set()
    known = new Set(contacts.map(({ id }) => id))
    until = Date.now() + KEEP_MS
  } catch {
    // The contacts are asked for again when the next chat opens.
  }
  return known
}
