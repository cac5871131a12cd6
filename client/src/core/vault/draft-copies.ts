import { readKey, writeKey } from "../base/storage.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { getAccountId, getCachedUser } from "../net/session.ts"
import { transact } from "./local-db.ts"
import { noTrace } from "./lock-config.ts"

// A browser may write localStorage to the disk only minutes later, and an app that is killed begins with what lies there.
// The device's database has a draft after a moment: what it knows better comes back from there.

interface DraftCopy {
  key: string
  /** Null: it was removed. */
  value: string | null
  owner: number
  at: number
}

const PAUSE_MS = 500
const KEEP_REMOVED_MS = 24 * 3_600_000
/** When a draft was last written, on this device's clock. It goes back with the drafts. */
export const AT_KEY = "vm_draft_at"
// The account's wipe removes everything that begins like this.
const PREFIX = "outbox:draft:"

const lastWrite = () => Number(readKey(AT_KEY)) || 0
const atStart = lastWrite()
/** Written by this page: newer than any copy. */
const written = new Set<string>()
let waiting = new Map<string, string | null>()
let timer: ReturnType<typeof setTimeout> | undefined
onAccountWipe(() => waiting.clear())

async function store(): Promise<void> {
  const owner = getAccountId()
  const drafts = waiting
  waiting = new Map()
  timer = undefined
  if (owner === null) return
  await transact(["kv"], async (kv) => {
    // Signed out while the database was on its way.
    if (getCachedUser()?.id !== owner) return
    const at = lastWrite()
    const put = ([key, value]: [string, string | null]): Promise<unknown> =>
      noTrace() ? kv.delete(PREFIX + key) : kv.put({ key, value, owner, at } satisfies DraftCopy, PREFIX + key)
    await Promise.all([...drafts].map(put))
  })
}

/** To be called after each change of a draft's key. */
export function copyDraft(key: string, value: string | null): void {
  writeKey(AT_KEY, String(Math.max(Date.now(), lastWrite() + 1)))
  written.add(key)
  waiting.set(key, value)
  // What was sent must not come back into the field.
  const soon = value === null
  if (soon) clearTimeout(timer)
  if (soon || timer === undefined) timer = setTimeout(() => void store().catch(() => {}), soon ? 0 : PAUSE_MS)
}

/** Brings back what a killed app had written. Returns whether there was anything. */
export async function restoreDrafts(): Promise<boolean> {
  const range = IDBKeyRange.bound(PREFIX, `${PREFIX}\uffff`)
  const copies: DraftCopy[] = await transact(["kv"], (kv) => kv.getAll(range), "readonly")
  const owner = getCachedUser()?.id
  const newer = copies.filter((copy) => copy.at > atStart && copy.owner === owner && !written.has(copy.key))
  for (const { key, value } of newer) writeKey(key, value)
  if (newer.length > 0) writeKey(AT_KEY, String(Math.max(lastWrite(), ...newer.map(({ at }) => at))))
  const old = copies.filter(({ value, at }) => value === null && at < Date.now() - KEEP_REMOVED_MS)
  if (old.length > 0) await transact(["kv"], (kv) => Promise.all(old.map(({ key }) => kv.delete(PREFIX + key))))
  return newer.length > 0
}
