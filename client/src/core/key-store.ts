/*
 * Declares the signatures for working with an identity key pair, with each function body going
 * through one helper that throws. A call therefore fails before a promise exists: `await` inside a
 * try block catches the error, but a `.catch` chained to the result does not.
 */
import type { Sealed } from "@contract/common.ts"
import type { LockConfig } from "./lock-config.ts"

/** What registration uploads; sign-in gets the same pair back. */
export interface IdentityRecord {
  identity_pub: string
  /**
   * Has the type `Sealed`, unlike the public half beside it, which is a plain string.
   */
  enc_identity_priv: Sealed
}

/**
 * The `never` result is assignable to each declared return type, so the signatures type-check
 * without casts.
 */
const later = (): never => {
  throw new Error("not built yet")
}

export const deviceKeyState = (): Promise<"open" | "locked"> => later()
export const isDeviceLocked = (): Promise<boolean> => later()
export const waitDeviceUnlock = (): Promise<boolean> => later()
export const isDeviceKeyPinOnly = (): Promise<boolean> => later()
export const createIdentity = (_wrapKey: Uint8Array): Promise<IdentityRecord> => later()
export const restoreIdentity = (
  _wrapKey: Uint8Array,
  _encIdentityPriv: Sealed,
  _identityPub?: string | null,
): Promise<Uint8Array> => later()
export const adoptIdentity = (_priv: Uint8Array, _identityPub: string): Promise<Uint8Array> => later()
export const loadIdentity = (): Promise<Uint8Array | null> => later()
export const requireIdentity = (): Promise<Uint8Array> => later()
export const myIdentityPub = (): string | null => later()
export const setSessionWrapKey = (_wrapKey?: Uint8Array | null): void => later()
export const forgetKeys = (): void => later()
export const deleteIdentityKeys = (): Promise<void> => later()
export const wipeAccountData = (): Promise<LockConfig> => later()
export const waitAccountWipe = (): Promise<void> => later()
export const wipeLocalData = (): Promise<void> => later()
