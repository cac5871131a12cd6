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

const later = (): never => {
  throw new Error("not built yet")
}

export const getLockConfig = (): Promise<LockConfig> => later()
export const saveLockConfig = (_patch: Partial<LockConfig>): Promise<LockConfig> => later()
export const resetLock = (): Promise<LockConfig> => later()
export const noTrace = (): boolean => false
