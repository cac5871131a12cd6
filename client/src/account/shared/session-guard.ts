import type { SessionReply } from "@contract/auth.ts"
import { withLock } from "@/core/base/async.ts"
import { clearSession, isSignedIn, saveSession } from "@/core/net/session.ts"
import { adoptIdentity, myIdentityPub, requireIdentity, wipeAccountData } from "@/core/vault/key-store.ts"
import { getLockConfig, type LockConfig } from "@/core/vault/lock.ts"

// All tabs share one database. Without this lock a second tab, opened signed out, would clear away the keys that the
// first one has just stored for its new account.
const LOCK = "vm-account"
const NOT_STORED = "Вход не сохранить: на устройстве нет места или браузер запрещает сайту хранить данные"

let wipe: Promise<unknown> = Promise.resolve()

/** Clears what the previous account left here; answers the lock settings that hold from now on. */
export function wipeUnlessSignedIn(): Promise<LockConfig> {
  const run = withLock(LOCK, () => (isSignedIn() ? getLockConfig() : wipeAccountData()))
  wipe = run.catch(() => {})
  return run
}

/** To be awaited before a new account's keys are stored: a wipe that still runs would delete them. */
export async function waitWipe(): Promise<void> {
  await wipe
}

/** The last step of every sign-in: the account's keys, stored minutes ago, may have been wiped by another tab since. */
export function startSession(reply: SessionReply): Promise<void> {
  return withLock(LOCK, async () => {
    const identity = await requireIdentity()
    await adoptIdentity(identity, myIdentityPub() ?? "")
    try {
      saveSession(reply)
    } catch (cause) {
      try {
        // Half of it may be stored: the next start would take that for a session.
        clearSession()
      } catch {}
      throw new Error(NOT_STORED, { cause })
    }
  })
}
