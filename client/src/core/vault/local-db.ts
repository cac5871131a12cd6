import { deleteDB, type IDBPDatabase, type IDBPObjectStore, openDB } from "idb"
import { withLock } from "../base/async.ts"
import { restartTab } from "../net/session.ts"

const NAME = "vellomirk"
const STORES = ["kv", "chatKeys", "media", "messages"] as const
/** Held by the tab that deletes everything; the others wait for it before they start anew. */
export const LOCAL_WIPE = "vm-local-wipe"

type StoreName = (typeof STORES)[number]
export type Store = IDBPObjectStore<unknown, StoreName[], StoreName, "readwrite">

let opened: Promise<IDBPDatabase> | null = null
let gone = false

/** This tab's data was deleted. The database stays closed until the page loads again: late writes would bring it back. */
export const isLocalDbGone = () => gone

interface Transaction {
  done: Promise<void>
  abort(): void
}
const running = new Set<Transaction>()
function follow(tx: Transaction): void {
  running.add(tx)
  const end = () => running.delete(tx)
  tx.done.then(end, end)
}

/** Settled, unless this page was left and may come back. */
let here = Promise.resolve()

// Safari keeps such a page as it stands. A transaction of it that never ends would keep the database from every other page.
globalThis.addEventListener?.("pagehide", ({ persisted }) => {
  if (!persisted) return
  here = new Promise((back) => addEventListener("pageshow", () => back(), { once: true }))
  for (const tx of running) {
    try {
      tx.abort()
    } catch {
      // It is as good as done.
    }
  }
})

function open(): Promise<IDBPDatabase> {
  if (gone) return Promise.reject(new Error("The local data was deleted"))
  opened ??= new Promise<IDBPDatabase>((resolve, reject) => {
    openDB(NAME, 1, {
      upgrade(db, _old, _new, tx) {
        follow(tx)
        for (const store of STORES) if (!db.objectStoreNames.contains(store)) db.createObjectStore(store)
      },
      blocked: () => reject(new Error("База данных заблокирована другой вкладкой")),
      // Another tab deletes the database. An open handle here would keep the keys and messages alive.
      blocking(_current, _blocked, event) {
        gone = true
        ;(event.target as IDBDatabase).close()
        void withLock(LOCAL_WIPE, async () => restartTab())
      },
      terminated() {
        opened = null
      },
    }).then(resolve, reject)
  }).catch((error) => {
    opened = null
    throw error
  })
  return opened
}

async function begin(stores: StoreName[], mode: "readonly" | "readwrite") {
  // What is stored here is often the only copy, so it has to be on the disk when the promise settles.
  const options = { durability: stores.includes("messages") ? "default" : "strict" } as const
  try {
    return (await open()).transaction(stores, mode, options)
  } catch (error) {
    // Phones drop the connection of a page in the background without a word.
    if ((error as Error).name !== "InvalidStateError") throw error
    opened = null
    return (await open()).transaction(stores, mode, options)
  }
}

type Job<T> = (...stores: Store[]) => Promise<T>

async function run<T>(stores: StoreName[], job: Job<T>, mode: "readonly" | "readwrite"): Promise<T> {
  const tx = await begin(stores, mode)
  follow(tx)
  try {
    const result = await job(...stores.map((name) => tx.objectStore(name) as Store))
    // What was read is here; only of a write does the end tell anything.
    if (mode === "readwrite") await tx.done
    return result
  } catch (error) {
    try {
      tx.abort()
    } catch {}
    throw error
  }
}

/**
 * All or nothing. The job may await the stores only: any other wait ends the transaction. Cut short because the page was
 * left, it runs once more when the page comes back.
 */
export async function transact<T>(
  stores: StoreName[],
  job: Job<T>,
  mode: "readonly" | "readwrite" = "readwrite",
): Promise<T> {
  const visit = here
  await visit
  try {
    return await run(stores, job, mode)
  } catch (error) {
    if (visit === here) throw error
    return transact(stores, job, mode)
  }
}

/** The device's database. Each call is a transaction of its own. */
export const idb = {
  get: <T = unknown>(store: StoreName, key: IDBValidKey): Promise<T | undefined> =>
    transact([store], (from) => from.get(key), "readonly"),
  set: (store: StoreName, key: IDBValidKey, value: unknown): Promise<void> =>
    transact([store], async (to) => void (await to.put(value, key))),
  del: (store: StoreName, key: IDBValidKey): Promise<void> => transact([store], (from) => from.delete(key)),
  clear: (store: StoreName): Promise<void> => transact([store], (all) => all.clear()),
  keys: (store: StoreName): Promise<IDBValidKey[]> => transact([store], (from) => from.getAllKeys(), "readonly"),
}

/** Settles when the database is deleted, or when a tab that doesn't answer holds the deletion up. */
export async function deleteLocalDb(): Promise<void> {
  try {
    // First of all: a frozen tab can delay the deletion itself for as long as it likes.
    await transact([...STORES], async (...stores) => void (await Promise.all(stores.map((store) => store.clear()))))
  } catch {}
  gone = true
  const db = await opened?.catch(() => null)
  db?.close()
  await new Promise<void>((resolve, reject) => {
    deleteDB(NAME, { blocked: () => resolve() }).then(resolve, reject)
  })
}
