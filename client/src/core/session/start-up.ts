import type { MeReply } from "@contract/auth.ts"
import { latest } from "../base/async.ts"
import { api } from "../net/api.ts"
import { certainNow, isSignedIn } from "../net/session.ts"
import { ApiError } from "../net/transport.ts"
import { isDeviceLocked, loadIdentity, myIdentityPub, waitDeviceUnlock } from "../vault/key-store.ts"
import { getLockConfig, saveNoTrace } from "../vault/lock-config.ts"
import { openMediaVault, pruneMedia } from "../vault/media-vault.ts"
import { tidyPrivateFiles } from "../vault/private-files.ts"

const KEYS_LOCKED_OUT = "Ключи шифрования на этом устройстве не открылись. Войдите паролем — они вернутся."
const KEYS_MISSING = "Ключи шифрования на этом устройстве не найдены. Войдите заново."
const KEYS_FOREIGN = "Ключ устройства не совпадает с аккаунтом. Войдите заново."
const SESSION_OVER = new Set(["NO_IDENTITY", "SESSION_TERMINATED", "BANNED"])

interface StartUpSteps {
  /** A cached chat list is on the screen: failures stay quiet. */
  cached: boolean
  takeMe(me: MeReply): void
  loadLists(): Promise<unknown>
  onReady(): void
  onFailed(message: string): void
  end(reason?: string): void
}

/** 5, 10, 20, 40 s, then a minute each. */
export const retryWait = (attempt: number) => Math.min(60_000, 5000 * 2 ** Math.min(attempt, 4))

const noIdentity = (text: string) => new ApiError(text, { code: "NO_IDENTITY" })

async function openVault(identity: Uint8Array) {
  try {
    await openMediaVault(identity, myIdentityPub() ?? "")
  } catch (error) {
    console.warn("[media vault]", error)
  }
  tidyPrivateFiles().catch(() => {})
}

/** Brings the session up. `asksForChats` tells whether the chat list will be asked for without further ado. */
export function runStartUp(steps: StartUpSteps): { asksForChats(): boolean; stop(): void } {
  const begin = latest()
  let timer: ReturnType<typeof setTimeout> | undefined
  let asking = false
  let answered = false

  /** Once the media can be read and the server has answered: a clock that runs ahead would make them all old. */
  function prune() {
    if (answered && Date.now() - certainNow() < 86_400_000) pruneMedia().catch(() => {})
  }

  async function openWhenUnlocked(wanted: () => boolean) {
    const identity = (await waitDeviceUnlock()) ? await loadIdentity() : null
    if (!wanted()) return
    if (!identity) return steps.end(KEYS_LOCKED_OUT)
    await openVault(identity)
    prune()
  }

  async function run(attempt: number) {
    const wanted = begin()
    asking = true
    try {
      // Asked first: a PIN entered in the meantime would make the locked device look like one without keys.
      const locked = await isDeviceLocked()
      const identity = locked ? null : await loadIdentity()
      if (!wanted()) return
      if (identity) await openVault(identity)
      else if (locked) openWhenUnlocked(wanted).catch(() => {})
      else throw noIdentity(KEYS_MISSING)
      if (!wanted()) return

      const me = await api<MeReply>("/api/me")
      if (!wanted()) return
      if (identity && me.user.identity_pub && me.user.identity_pub !== myIdentityPub()) throw noIdentity(KEYS_FOREIGN)
      if (me.keep_media !== undefined && me.keep_media !== null) {
        const noTrace = Boolean(me.keep_media)
        if ((await getLockConfig()).noTrace !== noTrace && wanted()) await saveNoTrace(noTrace)
        if (!wanted()) return
      }
      steps.takeMe(me)
      answered = true
      prune()
      asking = false
      await steps.loadLists()
      if (wanted()) steps.onReady()
    } catch (error) {
      if (!wanted()) return
      asking = false
      const { code = "", status, message } = error as ApiError
      if (SESSION_OVER.has(code)) steps.end(message)
      else if (status === 401 && !isSignedIn()) steps.end()
      else {
        if (!steps.cached) steps.onFailed(message)
        timer = setTimeout(run, retryWait(attempt), attempt + 1)
      }
    }
  }

  void run(0)
  return {
    asksForChats: () => asking,
    stop() {
      begin.stop()
      clearTimeout(timer)
    },
  }
}
