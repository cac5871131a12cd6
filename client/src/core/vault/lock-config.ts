import { dropKeys } from "../base/storage.ts"
import { idb, isLocalDbGone, type Store, transact } from "./local-db.ts"

export interface LockConfig {
  enabled: boolean
  biometrics: boolean
  /** Seconds in the background before the app locks again; 0: at once. */
  autoLockSec: number
  duress: boolean
  disguise: "none" | "calculator" | "notes"
  /** Media, outbox and message caches live in memory only. */
  noTrace: boolean
  /** Digits of the PIN. */
  pinLength?: number
  pinSalt?: string | null
  pinHash?: string | null
  pinCheck?: string | null
  /** Raw id of the WebAuthn credential, or "native": the phone's own prompt. */
  credentialId?: number[] | "native" | null
  duressSalt?: string | null
  duressHash?: string | null
  /** Lets this device delete the account without the password. */
  duressToken?: string | null
  /** Only false bans screenshots. */
  allowScreenshots?: boolean
}

/** The settings until something is stored: no lock. */
export const NO_LOCK: Readonly<LockConfig> = {
  enabled: false,
  biometrics: false,
  autoLockSec: 60,
  duress: false,
  disguise: "none",
  noTrace: false,
}

let traceless = false

/** Media, outbox and message caches live in memory only. */
export const noTrace = () => traceless

const followers = new Set<(on: boolean) => void>()
/** Calls back when that has changed, wherever it was chosen. Returns the undo. */
export function onNoTrace(listener: (on: boolean) => void): () => void {
  followers.add(listener)
  return () => void followers.delete(listener)
}

function remember(config: LockConfig): LockConfig {
  const on = config.noTrace === true
  if (on !== traceless) {
    traceless = on
    for (const follower of followers) follower(on)
  }
  return config
}

export async function getLockConfig(): Promise<LockConfig> {
  return remember((await idb.get<LockConfig>("kv", "lock_config")) ?? { ...NO_LOCK })
}

let tabs: BroadcastChannel | undefined
const otherTabs = () => {
  tabs ??= globalThis.BroadcastChannel && new BroadcastChannel("vm-lock")
  return tabs
}

/** Tells this tab the settings that hold since another one changed them. */
export function onLockChange(listener: (config: LockConfig) => void): () => void {
  const read = () => void getLockConfig().then(listener, () => {})
  otherTabs()?.addEventListener("message", read)
  return () => otherTabs()?.removeEventListener("message", read)
}

/** Lays a change over the settings within a transaction that changes more than them. */
export async function patchLock(kv: Store, patch: Partial<LockConfig>): Promise<LockConfig> {
  const config: LockConfig = { ...NO_LOCK, ...(await kv.get("lock_config")), ...patch }
  await kv.put(config, "lock_config")
  // Others may ask at once: the database lets them read only after this transaction.
  otherTabs()?.postMessage(null)
  return config
}

export async function saveLockConfig(patch: Partial<LockConfig>): Promise<LockConfig> {
  return remember(await transact(["kv"], (kv) => patchLock(kv, patch)))
}

/** The account's choice, made here or on another device. Either way the messages and drafts that this one keeps go. */
export async function saveNoTrace(on: boolean): Promise<LockConfig> {
  if (on) dropKeys(/^vm_rx_/)
  const save = transact(["kv", "messages"], async (kv, messages) => {
    if (on) await Promise.all([messages.clear(), kv.delete(IDBKeyRange.bound("outbox:draft:", "outbox:draft:\uffff"))])
    return patchLock(kv, { noTrace: on })
  })
  return remember(await save)
}

/** Puts the defaults in place of everything. */
export async function resetLock(): Promise<LockConfig> {
  if (!isLocalDbGone()) await idb.set("kv", "lock_config", NO_LOCK)
  otherTabs()?.postMessage(null)
  return remember({ ...NO_LOCK })
}
