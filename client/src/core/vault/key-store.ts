import type { Sealed } from "@contract/common.ts"
import { runSerial, withLock, withTimeout } from "../base/async.ts"
import {
  type Bytes,
  base64,
  decryptFromBase64,
  encryptToBase64,
  newKey,
  newKeyPair,
  publicKeyOf,
} from "../base/crypto.ts"
import { dropKeys, writeKey } from "../base/storage.ts"
import { resetAccountMemory } from "../base/wipe.ts"
import { deleteLocalDb, idb, isLocalDbGone, LOCAL_WIPE, type Store, transact } from "./local-db.ts"
import { type LockConfig, patchLock, resetLock } from "./lock-config.ts"
import { deletePrivateFiles } from "./private-files.ts"

/** What registration uploads; sign-in gets the same pair back. */
interface IdentityRecord {
  identity_pub: string
  enc_identity_priv: Sealed
}

/** Key version to key. Negative versions are keys that the server no longer lists. */
export type ChatKeyRing = Map<number, Uint8Array>

/** The change of the lock's settings that belongs to a change of the device key: one without the other locks the owner out. */
interface WithLock {
  lock?: Partial<LockConfig>
}

export const chatRings = new Map<number, ChatKeyRing>()

let deviceKey: Bytes | null = null
let identity: { priv: Bytes; pub: string } | null = null
let loading: Promise<Uint8Array | null> | null = null
let forgotten = 0
let waiters: ((open: boolean) => void)[] = []
const upkeep = new Set<() => Promise<unknown>>()
/** Each change of the device key starts after the one before it has ended. */
const change = runSerial()

export function tryOpen(key: Uint8Array, sealed: Sealed | undefined): Bytes | null {
  try {
    return sealed ? decryptFromBase64(key, sealed) : null
  } catch {
    return null
  }
}

export const sameBytes = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, i) => byte === b[i])

/**
 * The device key that is in force, or null while it is locked. What is stored decides: another tab may have wiped the
 * account since, and anything sealed with the key that this tab remembers would never open again.
 */
export async function deviceKeyIn(kv: Store, pinKey?: Uint8Array): Promise<Bytes | null> {
  const plain: Bytes | undefined = await kv.get("dek")
  if (plain) {
    if (deviceKey) deviceKey = plain
    return plain
  }
  const unwrapped = pinKey && tryOpen(pinKey, await kv.get("dek_pin"))
  if (unwrapped || !deviceKey) return unwrapped || null
  const sealed: Sealed | undefined = await kv.get("identity_sealed")
  return !sealed || tryOpen(deviceKey, sealed) ? deviceKey : null
}

function wake(open: boolean): void {
  const waiting = waiters
  waiters = []
  for (const waiter of waiting) waiter(open)
}

async function hold(key: Bytes): Promise<void> {
  deviceKey = key
  // Forgets the load, which may have begun before there was a key.
  loading = null
  wake(true)
  const jobs = await Promise.allSettled([sealOldIdentity(), ...[...upkeep].map((job) => job())])
  for (const job of jobs) if (job.status === "rejected") console.warn("[keys]", job.reason)
}

/** Runs every time the device key opens, and now when it is open. */
export function whenDeviceKeyOpens(job: () => Promise<unknown>): void {
  upkeep.add(job)
  if (deviceKey) job().catch((error) => console.warn("[keys]", error))
}

async function sealOldIdentity(): Promise<void> {
  if (!(await idb.get("kv", "identity_priv"))) return
  await transact(["kv"], async (kv) => {
    const key = await deviceKeyIn(kv)
    const plain: Bytes | undefined = await kv.get("identity_priv")
    if (!key || !plain) return
    if (!(await kv.get("identity_sealed"))) await kv.put(encryptToBase64(key, plain), "identity_sealed")
    await kv.delete("identity_priv")
  })
}

export async function deviceKeyState(): Promise<"open" | "locked"> {
  if (deviceKey) return "open"
  return change(async () => {
    if (deviceKey) return "open"
    // Looked up and made in one transaction: two tabs that start at once get the same key.
    const key = await transact(["kv"], async (kv): Promise<Bytes | null> => {
      const plain: Bytes | undefined = await kv.get("dek")
      if (plain || (await kv.getKey("dek_pin"))) return plain ?? null
      const fresh = newKey()
      await kv.put(fresh, "dek")
      return fresh
    })
    if (!key) return "locked"
    void hold(key)
    return "open"
  })
}

export const isDeviceLocked = async () => (await deviceKeyState()) === "locked"

/** Returns at once when open, else with the outcome of the next unlock. */
export async function waitDeviceUnlock(): Promise<boolean> {
  if ((await deviceKeyState()) === "open") return true
  return new Promise((resolve) => waiters.push(resolve))
}

export const isDeviceKeyPinOnly = () =>
  transact(["kv"], async (kv) => !!(await kv.getKey("dek_pin")) && !(await kv.getKey("dek")), "readonly")

/** Seals the device key under the PIN's key, and opens it with that key. The PIN has to be checked before. */
export function wrapDeviceKey(
  pinKey: Uint8Array,
  { keepPlain = false, lock }: { keepPlain?: boolean } & WithLock = {},
): Promise<void> {
  return change(async () => {
    const key = await transact(["kv"], async (kv) => {
      const wrapped: Sealed | undefined = await kv.get("dek_pin")
      const found = await deviceKeyIn(kv, pinKey)
      if (!found && wrapped && (await kv.getKey("identity_sealed"))) return null
      const key = found ?? newKey()
      // Only what has to change: a full disk must not keep the owner out.
      const inside = tryOpen(pinKey, wrapped)
      if (!inside || !sameBytes(inside, key)) await kv.put(encryptToBase64(pinKey, key), "dek_pin")
      const liesOpen = (await kv.getKey("dek")) !== undefined
      if (liesOpen && !keepPlain) await kv.delete("dek")
      if (!liesOpen && keepPlain) await kv.put(key, "dek")
      if (lock) await patchLock(kv, lock)
      return key
    })
    if (!key) {
      wake(false)
      throw new Error("Ключи на этом устройстве не открылись")
    }
    await hold(key)
  })
}

async function uncover(write: (kv: Store, key: Bytes) => Promise<unknown>, lock?: Partial<LockConfig>): Promise<void> {
  await deviceKeyState()
  return change(() =>
    transact(["kv"], async (kv) => {
      const key = await deviceKeyIn(kv)
      if (!key) throw new Error("Ключи на этом устройстве недоступны")
      await write(kv, key)
      if (lock) await patchLock(kv, lock)
    }),
  )
}

/** Biometrics on: they open only the screen, so the key has to lie open. */
export const keepPlainDeviceKey = ({ lock }: WithLock = {}) => uncover((kv, key) => kv.put(key, "dek"), lock)

/** The lock is off. */
export const unwrapDeviceKey = ({ lock }: WithLock = {}) =>
  uncover(async (kv, key) => {
    await kv.put(key, "dek")
    await kv.delete("dek_pin")
  }, lock)

/** From here on only the PIN opens the device key, if there is one. */
export async function dropPlainDeviceKey({ lock }: WithLock = {}): Promise<void> {
  // Into memory first, or this tab would lock itself.
  await deviceKeyState()
  return change(() =>
    transact(["kv"], async (kv) => {
      if (await kv.getKey("dek_pin")) await kv.delete("dek")
      if (lock) await patchLock(kv, lock)
    }),
  )
}

async function storeIdentity(priv: Bytes): Promise<Bytes> {
  try {
    await change(async () => {
      const key = await transact(["kv"], async (kv) => {
        let key = await deviceKeyIn(kv)
        if (!key) {
          // Locked behind a PIN that nobody entered: what it protects belongs to the identity that ends here.
          key = newKey()
          await kv.delete("dek_pin")
        }
        if (!(await kv.getKey("dek_pin"))) await kv.put(key, "dek")
        await kv.put(encryptToBase64(key, priv), "identity_sealed")
        await kv.delete("identity_priv")
        return key
      })
      identity = { priv, pub: base64.enc(publicKeyOf(priv)) }
      void hold(key)
    })
  } catch (cause) {
    throw new Error("Ключи на этом устройстве недоступны", { cause })
  }
  return priv
}

/** The keys of a new account, not stored yet: until its session begins, another one may be signed in on this device. */
export function createIdentity(wrapKey: Uint8Array): { priv: Bytes; record: IdentityRecord } {
  const { priv, pub } = newKeyPair()
  return { priv, record: { identity_pub: base64.enc(pub), enc_identity_priv: encryptToBase64(wrapKey, priv) } }
}

/** The private key that the account has on the server, not stored yet either. */
export function restoreIdentity(wrapKey: Uint8Array, encIdentityPriv: Sealed, identityPub?: string | null): Bytes {
  const priv = tryOpen(wrapKey, encIdentityPriv)
  if (!priv) throw new Error("Ключ аккаунта не открывается этим паролем")
  checkPair(priv, identityPub)
  return priv
}

function checkPair(priv: Uint8Array, pub?: string | null): void {
  if (pub && base64.enc(publicKeyOf(priv)) !== pub) throw new Error("Ключ идентичности не совпадает")
}

/** Puts the key in place of the one that this device has. */
export async function adoptIdentity(priv: Uint8Array, identityPub?: string | null): Promise<Uint8Array> {
  checkPair(priv, identityPub)
  return storeIdentity(new Uint8Array(priv))
}

export async function loadIdentity(): Promise<Uint8Array | null> {
  if (identity) return identity.priv
  // At a start everybody asks at once.
  const load = loading ?? readIdentity()
  loading = load
  try {
    return await load
  } finally {
    if (loading === load) loading = null
  }
}

async function readIdentity(): Promise<Uint8Array | null> {
  const before = forgotten
  await deviceKeyState()
  const priv = await transact(
    ["kv"],
    async (kv): Promise<Bytes | null | undefined> => {
      const sealed: Sealed | undefined = await kv.get("identity_sealed")
      if (!sealed) return kv.get("identity_priv")
      const key = await deviceKeyIn(kv)
      return key && tryOpen(key, sealed)
    },
    "readonly",
  )
  if (!priv || before !== forgotten) return null
  // Several wait for the lock to open, and all get the same one: who holds it compares it after a request.
  identity ??= { priv, pub: base64.enc(publicKeyOf(priv)) }
  return identity.priv
}

/** Waits behind the lock screen until the device key opens. */
export async function requireIdentity(): Promise<Uint8Array> {
  if (identity) return identity.priv
  if (!(await waitDeviceUnlock())) throw new Error("Ключи на этом устройстве не открылись — войдите заново")
  const priv = await loadIdentity()
  if (!priv) throw new Error("Нет ключа идентичности")
  return priv
}

export const heldIdentity = (): Uint8Array | null => identity?.priv ?? null
export const myIdentityPub = (): string | null => identity?.pub ?? null

export function forgetKeys(): void {
  forgotten++
  identity = null
  loading = null
  deviceKey = null
  chatRings.clear()
}

async function deleteKeysIn(kv: Store): Promise<void> {
  for (const key of ["dek", "dek_pin", "identity_sealed", "identity_priv"]) await kv.delete(key)
}

/** In the queue, and forgotten twice: a change that still ran would put its key back. */
function forgetAndDelete(remove: () => Promise<void>): Promise<void> {
  forgetKeys()
  return change(() => {
    forgetKeys()
    return remove()
  })
}

export const deleteIdentityKeys = () => forgetAndDelete(() => transact(["kv"], deleteKeysIn))

let wiping: Promise<unknown> = Promise.resolve()

async function wipeAccount(): Promise<LockConfig> {
  resetAccountMemory()
  // Sessions of older versions kept the password's key in the clear.
  writeKey("vm_wrap", null, "sessionStorage")
  // Another tab may have written some of it after the session was cleared.
  // The age at which files are deleted was chosen for this person's: the next one's may be the only copies.
  dropKeys(
    /^vm_(salt$|chats_cache$|ice$|live_shares$|(translate|v2t|sum)_ok$|media_keep_days$|pin_fails$|sbp_phone$|draft_|paid_|rx_|webapp_ok_)/,
  )
  await forgetAndDelete(async () => {
    if (isLocalDbGone()) return
    await transact(["kv", "chatKeys", "messages"], async (kv, chatKeys, messages) => {
      await deleteKeysIn(kv)
      // An unsent message that stayed would go out under the next account.
      await kv.delete(IDBKeyRange.bound("outbox:", "outbox:\uffff"))
      await kv.delete(IDBKeyRange.bound("chat:", "chat:\uffff"))
      await chatKeys.clear()
      await messages.clear()
    })
  })
  return resetLock()
}

/** Sign-out: everything of the account but its media, which only the same identity opens again. */
export function wipeAccountData(): Promise<LockConfig> {
  const run = wipeAccount()
  wiping = run
  return run
}

/** To be awaited before new keys are stored: a wipe that still runs would delete them. */
export const waitAccountWipe = (): Promise<void> =>
  wiping.then(
    () => {},
    () => {},
  )

/** Deletes all that this site keeps on the device. The page has to be loaded anew afterwards. */
export function wipeLocalData(): Promise<void> {
  const clearStorage = () => {
    localStorage.clear()
    sessionStorage.clear()
  }
  const steps = [
    deleteLocalDb,
    clearStorage,
    deletePrivateFiles,
    async () => Promise.all((await globalThis.caches?.keys())?.map((name) => caches.delete(name)) ?? []),
    async () =>
      Promise.all(((await navigator.serviceWorker?.getRegistrations()) ?? []).map((worker) => worker.unregister())),
    // Other tabs run on until this one is done, and write down their chats.
    clearStorage,
  ]
  return withLock(LOCAL_WIPE, async () => {
    resetAccountMemory()
    forgetKeys()
    for (const step of steps) {
      try {
        // Each step gets three seconds: one that hangs must not keep the rest from being deleted.
        await withTimeout(Promise.resolve(step()), 3000)
      } catch (error) {
        console.warn("[wipe]", error)
      }
    }
  })
}
