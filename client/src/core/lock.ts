export type { LockConfig } from "./lock-config.ts"
export { getLockConfig, noTrace, resetLock, saveLockConfig } from "./lock-config.ts"

/**
 * Separates what a settings switch needs (`ok`, `unsure`, `reason`) from `diag`, which records how
 * the check went.
 */
export interface BiometricStatus {
  /** The switch can be offered. */
  ok: boolean
  /** The device could not confirm it; `reason` is then a hint. */
  unsure?: boolean
  /**
   * Required but nullable, so having no reason must be stated as null.
   */
  reason: string | null
  /**
   * Platform, `native` and `ms` are required; the optional fields let a step that gave no answer
   * differ from one that answered false.
   */
  diag: {
    platform: string
    native: boolean
    /** Milliseconds the check took. */
    ms: number
    plugin?: string
    result?: unknown
    error?: string
    webauthn?: boolean
    hung?: boolean
  }
}

/**
 * Compare with the exact string: all three values are truthy, so a bare `if (result)` would accept
 * "bad" as well.
 */
export type PinResult = "ok" | "duress" | "bad"

/**
 * Throws synchronously even behind the signatures that return promises, so the error surfaces at
 * the call itself and not as a rejection.
 */
const later = (): never => {
  throw new Error("not built yet")
}

export const setNoTrace = (_on: boolean): Promise<void> => later()
export const setPin = (_pin: string): Promise<void> => later()
export const verifyPin = (_pin: string): Promise<PinResult> => later()
export const setDuressPin = (_pin: string): Promise<void> => later()
export const clearDuressPin = (): Promise<void> => later()
export const ensureDuressToken = (): Promise<void> => later()
export const disableLock = (): Promise<void> => later()
export const markUnlocked = (): void => later()
export const lastUnlockedAt = (): number => later()
export const biometricsSupported = (): boolean => later()
export const biometricsStatus = (): Promise<BiometricStatus> => later()
export const biometricsAvailable = (): Promise<boolean> => later()
export const enrollBiometrics = (_name?: string): Promise<void> => later()
export const disableBiometrics = (): Promise<void> => later()
export const unlockWithBiometrics = (): Promise<boolean> => later()
export const bioErrorText = (_error: unknown): string => later()
export const setCallBypass = (_on: boolean): void => later()
export const isCallBypass = (): boolean => later()
export const selfDestruct = (_options?: { deleteAccount?: boolean }): Promise<void> => later()
export const deleteAccountWithPassword = (_password: string): Promise<void> => later()
