import type { AuthReply } from "@contract/auth.ts"
import { useEffect } from "react"
import { withLock } from "@/core/base/async.ts"
import { loadConversation } from "@/core/chats/conversation-loader.ts"
import { apiFetch } from "@/core/net/api.ts"
import {
  clearSession,
  getCachedUser,
  getRefreshToken,
  getSessionId,
  isSignedIn,
  restartTab,
  saveSession,
} from "@/core/net/session.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { adoptIdentity, waitAccountWipe, wipeAccountData } from "@/core/vault/key-store.ts"
import { getLockConfig, type LockConfig } from "@/core/vault/lock-config.ts"

// All tabs share one database. Without this lock a second tab, opened signed out, would clear away the keys that the
// first one is just storing for its new account.
const LOCK = "vm-account"
const NOT_STORED = "Вход не сохранить: на устройстве нет места или браузер запрещает сайту хранить данные"

/** Clears what the previous account left here; returns the lock settings that hold from now on. */
export const wipeUnlessSignedIn = (): Promise<LockConfig> =>
  withLock(LOCK, () => (isSignedIn() ? getLockConfig() : wipeAccountData()))

/** Somebody may have signed in in another tab while the form stood open here. */
const isOthersDevice = (userId: number) => isSignedIn() && getCachedUser()?.id !== userId

/** With the other person's session goes what they haven't sent yet. */
async function mayReplace(): Promise<boolean> {
  const unsent = await loadConversation()
    .then((conversation) => conversation.hasUnsent())
    .catch(() => true)
  return (
    !unsent ||
    askConfirm({
      title: "Сменить аккаунт?",
      text: "В этом браузере уже открыт другой аккаунт. Его сообщения, которые ещё не отправлены, пропадут.",
      confirmLabel: "Сменить",
    })
  )
}

/**
 * Ends a session on the server. Otherwise it would stay among the account's devices, and new ones would wait for its
 * approval.
 */
export function endOnServer(refreshToken: string | null): void {
  if (!refreshToken) return
  const headers = { "Content-Type": "application/json" }
  const body = JSON.stringify({ refresh_token: refreshToken })
  // `keepalive`: the request goes out from a page that is being closed, too.
  apiFetch("/api/auth/logout", { method: "POST", headers, body, keepalive: true }).catch(() => {})
}

/** Opens the key that came with a new session. Without it the session is of no use, and ends. */
export function orEnd<T>({ refresh_token }: AuthReply, open: () => T): T {
  try {
    return open()
  } catch (error) {
    endOnServer(refresh_token)
    throw error
  }
}

/** A tab that waits for a sign-in goes on with the one that was made in another tab. */
export function useOthersSignIn(isFree: boolean): void {
  useEffect(() => {
    if (!isFree) return
    const look = () => isSignedIn() && restartTab()
    window.addEventListener("storage", look)
    return () => window.removeEventListener("storage", look)
  }, [isFree])
}

/** The last step of every sign-in: nothing is stored before it. `identity`: the account's private key. */
export async function startSession(reply: AuthReply, identity: Uint8Array): Promise<void> {
  try {
    await storeSession(reply, identity)
  } catch (error) {
    endOnServer(reply.refresh_token)
    throw error
  }
}

async function storeSession(reply: AuthReply, identity: Uint8Array): Promise<void> {
  if (isOthersDevice(reply.user.id) && !(await mayReplace())) throw new Error("Вход отменён")
  await withLock(LOCK, async () => {
    // Without support for locks in the browser, the clean-up of this tab's start may still run.
    await waitAccountWipe()
    if (isOthersDevice(reply.user.id)) {
      // Left in place, that person's PIN would lock this one out.
      endOnServer(getRefreshToken())
      clearSession()
      await wipeAccountData()
    }
    await adoptIdentity(identity, reply.user.identity_pub)
    const replaced = getSessionId() === reply.session_id ? null : getRefreshToken()
    try {
      saveSession(reply)
    } catch (cause) {
      try {
        // Half of it may be stored: the next start would take that for a session.
        clearSession()
      } catch {}
      throw new Error(NOT_STORED, { cause })
    }
    endOnServer(replaced)
  })
}
