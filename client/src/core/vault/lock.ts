import type { SessionReply } from "@contract/auth.ts"
import { sleep, withTimeout } from "../base/async.ts"
import {
  type Bytes,
  base64,
  base64url,
  newKey,
  newSalt,
  pinCheck,
  pinHash,
  pinScrypt,
  pinVaultKey,
} from "../base/crypto.ts"
import { dropKeys } from "../base/storage.ts"
import { api, apiFetch, authKeyFor, newIdempotencyKey } from "../net/api.ts"
import {
  clearSession,
  deviceLabel,
  endSession,
  getAccessToken,
  getAccountId,
  getInstallId,
  getRefreshToken,
  setTrustToken,
} from "../net/session.ts"
import {
  dropPlainDeviceKey,
  myIdentityPub,
  unwrapDeviceKey,
  wipeAccountData,
  wipeLocalData,
  wrapDeviceKey,
} from "./key-store.ts"
import { getLockConfig, type LockConfig, saveLockConfig, saveNoTrace } from "./lock-config.ts"
import { deletePrivateFiles } from "./private-files.ts"

export type PinResult = "ok" | "duress" | "bad"

let unlockedAt = 0

export function markUnlocked(): void {
  unlockedAt = Date.now()
}
export const lastUnlockedAt = () => unlockedAt

const NO_DURESS = { duress: false, duressSalt: null, duressHash: null, duressToken: null } as const

/** What is stored of a PIN tells whether one is right, but doesn't open the key that it wraps. */
function makePinFields(pin: string, salt: string) {
  const stretched = pinScrypt(pin, salt)
  const fields = { pinSalt: salt, pinHash: null, pinCheck: pinCheck(stretched, salt), pinLength: pin.length }
  return { key: pinVaultKey(stretched, salt), fields }
}

/** The key that opens the wrapped device key; null when this is not the main PIN. Blocks while it derives. */
function openWithPin(pin: string, { pinSalt, pinCheck: check, pinHash: oldHash }: LockConfig): Bytes | null {
  if (!pinSalt) return null
  const stretched = pinScrypt(pin, pinSalt)
  const right = check ? check === pinCheck(stretched, pinSalt) : oldHash === base64.enc(stretched)
  return right ? pinVaultKey(stretched, pinSalt) : null
}

function afterPinUnlock(key: Bytes, config: LockConfig, pinLength: number): Promise<void> {
  const { pinHash: old, pinSalt, biometrics } = config
  // An older lock stored the very value that the wrapping key is derived from.
  const lock = old && pinSalt ? { pinHash: null, pinCheck: pinCheck(base64.dec(old), pinSalt), pinLength } : undefined
  return wrapDeviceKey(key, { keepPlain: biometrics, lock })
}

const dropDuressToken = () => void api("/api/me/duress-token", { method: "DELETE" }).catch(() => {})

export async function setPin(pin: string): Promise<void> {
  await sleep(0)
  const { biometrics, duressToken } = await getLockConfig()
  const { key, fields } = makePinFields(pin, newSalt())
  await wrapDeviceKey(key, { keepPlain: biometrics, lock: { enabled: true, ...fields, ...NO_DURESS } })
  if (duressToken) dropDuressToken()
}

export async function verifyPin(pin: string): Promise<PinResult> {
  const config = await getLockConfig()
  await sleep(0)
  const key = openWithPin(pin, config)
  if (key) {
    markUnlocked()
    await afterPinUnlock(key, config, pin.length)
    return "ok"
  }
  const { duress, duressSalt, duressHash } = config
  return duress && duressSalt && pinHash(pin, duressSalt) === duressHash ? "duress" : "bad"
}

const newDuressToken = () => base64url.enc(newKey())

async function registerDuressToken(): Promise<void> {
  const token = newDuressToken()
  await api("/api/me/duress-token", { method: "POST", body: { token } })
  await saveLockConfig({ duressToken: token })
}

export async function setDuressPin(pin: string): Promise<void> {
  await sleep(0)
  if (openWithPin(pin, await getLockConfig())) throw new Error("Тревожный PIN должен отличаться от основного")
  const salt = newSalt()
  const duress = { duress: true, duressSalt: salt, duressHash: pinHash(pin, salt), duressToken: null }
  await dropPlainDeviceKey({ lock: { ...duress, biometrics: false, credentialId: null } })
  await registerDuressToken().catch(() => {})
}

export async function clearDuressPin(): Promise<void> {
  await saveLockConfig(NO_DURESS)
  dropDuressToken()
}

/** For a duress PIN that was set without a connection. */
export async function ensureDuressToken(): Promise<void> {
  const { duress, duressToken } = await getLockConfig()
  if (duress && !duressToken) await registerDuressToken()
}

export const disableLock = (): Promise<void> =>
  unwrapDeviceKey({
    lock: { enabled: false, pinSalt: null, pinHash: null, pinCheck: null, biometrics: false, credentialId: null },
  })

export async function setNoTrace(on: boolean): Promise<void> {
  await api("/api/me/keep-media", { method: "POST", body: { on } })
  await saveNoTrace(on)
  // Loaded only now: the lock stands in the way of the first screen.
  if (on) await import("./media-vault.ts").then((vault) => vault.emptyMediaVault()).catch(() => {})
}

let callBypass = false

/** While a call rings or runs, the app doesn't lock itself in the background. */
export function setCallBypass(on: boolean): void {
  callBypass = on
  window.__vmCallBypass = on
}

/** The phone's shell sets the window flag by itself. */
export const isCallBypass = () => window.__vmCallBypass || callBypass

/**
 * Deletes the account with the tokens as they are now. Not through `api`: its password prompt would wait behind the
 * lock screen, and its refresh needs the stored session, which the wipe takes away.
 */
async function deleteOnServer(duress: string | null | undefined): Promise<void> {
  // Before anything is awaited: the wipe runs beside this.
  const renewal = { refresh_token: getRefreshToken(), device: deviceLabel(), install: getInstallId() }
  const signal = AbortSignal.timeout(15_000)
  const send = (method: string, path: string, body: object, access?: string) => {
    const headers = {
      "Content-Type": "application/json",
      "Idempotency-Key": newIdempotencyKey(),
      ...(access && { Authorization: `Bearer ${access}` }),
    }
    return apiFetch(path, { method, headers, body: JSON.stringify(body), signal })
  }
  /** False when the server doesn't take the access token. */
  const remove = async (access: string) => {
    const first = await send("DELETE", "/api/me", duress ? { duress } : {}, access)
    if (first.ok || first.status === 401) return first.ok
    // It doesn't know the duress token: that never arrived, or went with a session that has ended since.
    const fresh = newDuressToken()
    await send("POST", "/api/me/duress-token", { token: fresh }, access)
    return (await send("DELETE", "/api/me", { duress: fresh }, access)).status !== 401
  }
  const token = getAccessToken()
  if (token && (await remove(token))) return
  const answer = await send("POST", "/api/auth/refresh", renewal)
  const { access_token } = (await answer.json()) as Partial<SessionReply>
  if (access_token) await remove(access_token)
}

async function wipeDevice(): Promise<void> {
  try {
    clearSession()
  } finally {
    await wipeLocalData()
  }
}

let destroying = false

/** Until the page is loaded anew, nothing may show what is going on. */
export const isSelfDestructing = (): boolean => destroying

/** Never fails. The page has to be loaded anew afterwards. */
export async function selfDestruct({ deleteAccount = true } = {}): Promise<void> {
  destroying = true
  const config = await withTimeout(getLockConfig(), 1000).catch(() => null)
  const deletion = deleteAccount ? deleteOnServer(config?.duressToken).catch(() => {}) : Promise.resolve()
  // The device is wiped at once, whatever the server does, but loading the page anew would cut a slow request off.
  await wipeDevice().catch(() => {})
  await deletion
}

/** Only the account goes: others who use this device keep their media, often the only copies. */
export async function deleteAccountWithPassword(password: string): Promise<void> {
  // The server also ends the session, and that may be heard here before its answer.
  const mine = myIdentityPub() ?? undefined
  const id = getAccountId()
  await api("/api/me", { method: "DELETE", body: { auth_key: await authKeyFor(password) } })
  const steps = [
    async () => (await import("./media-vault.ts")).emptyMediaVault(mine),
    deletePrivateFiles,
    async () => endSession() && wipeAccountData(),
    // This person's settings and the trust in this device: a sign-out leaves both for the next time.
    async () => {
      if (!id) return
      dropKeys(new RegExp(`^vm_.+:${id}$`))
      setTrustToken(id, null)
    },
  ]
  for (const step of steps) await step().catch((error) => console.warn("[wipe]", error))
}
