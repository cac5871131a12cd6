import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { wipeUnlessSignedIn } from "@/account/shared/session-guard.ts"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { silence } from "@/core/base/one-sound.ts"
import { isDesktop } from "@/core/base/platform.ts"
import { writeKey } from "@/core/base/storage.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import {
  endIncomingSession,
  pendingCallAction,
  setScreenshotsAllowed,
  setStatusBarDisguised,
} from "@/core/native/native.ts"
import { isSignedIn } from "@/core/net/session.ts"
import { ensureDuressToken, isSelfDestructing, markUnlocked, type PinResult, selfDestruct } from "@/core/vault/lock.ts"
import { getLockConfig, type LockConfig, NO_LOCK, onLockChange } from "@/core/vault/lock-config.ts"
import { setDisguiseTitle } from "../document-title.ts"
import { createCallBypass } from "./call-bypass.ts"
import { steadyNow } from "./steady-clock.ts"

type LockView = "pin" | "calculator" | "notes"

/** A database that doesn't open may not say so either. */
const PATIENCE_MS = 10_000

const DISGUISE_TITLES = { pin: "", calculator: "Калькулятор", notes: "Заметки" }

function awayTooLong(hiddenAt: number, autoLockSec: number, now: number): boolean {
  return autoLockSec === 0 || now - hiddenAt > autoLockSec * 1000
}

function lockView(config: LockConfig): LockView {
  if (isDesktop) return "pin"
  return config.disguise === "calculator" || config.disguise === "notes" ? config.disguise : "pin"
}

/** The app lock: its settings, whether it is open, and what stands before the app while it isn't. */
export function useLockGate(signedIn: boolean) {
  const [config, setConfig] = useState<LockConfig | null>(null)
  const [unreadable, setUnreadable] = useState(false)
  const [unlocked, setUnlocked] = useState(false)
  const [callExists, setCallExists] = useState(false)
  const bypass = useRef<ReturnType<typeof createCallBypass>>(undefined)
  bypass.current ??= createCallBypass()
  const calls = bypass.current

  useEffect(() => {
    let gone = false
    const giveUp = () => setUnreadable(true)
    const timer = setTimeout(giveUp, PATIENCE_MS)
    void (async () => {
      const next = isSignedIn()
        ? await getLockConfig()
        : await wipeUnlessSignedIn()
            .catch(getLockConfig)
            // The browser forbids storage: nothing is there to be locked, and the page must not stay blank.
            .catch(() => NO_LOCK)
      const action = await pendingCallAction().catch(() => null)
      if (gone) return
      // Nobody else removes this mark: left there, it would announce the same call at every reload.
      writeKey("vm:incoming-call", null, "sessionStorage")
      if (action || (next.enabled && (window as { __vmCallBypass?: boolean }).__vmCallBypass)) calls.announce()
      if (!next.enabled) {
        setUnlocked(true)
        // Now, not with the effect below: layers that are drawn before it would be taken out of the page, and put back.
        document.body.classList.remove("vm-locked")
      }
      setConfig(next)
      if (isSignedIn() && next.duress && !next.duressToken) ensureDuressToken().catch(() => {})
    })().catch(giveUp)
    return () => {
      gone = true
      clearTimeout(timer)
      calls.stop()
    }
  }, [calls])

  // The duress PIN may have been set without a connection: the service has yet to hear of it.
  useEffect(() => listen("vm:socket-connect", () => void ensureDuressToken().catch(() => {})), [])

  const wasSignedIn = useRef(signedIn)
  useEffect(() => {
    if (wasSignedIn.current === signedIn) return
    wasSignedIn.current = signedIn
    // The account may have had its PIN in another tab before it signed in here.
    if (signedIn) return void getLockConfig().then(setConfig, () => {})
    if (isSelfDestructing()) return
    wipeUnlessSignedIn().then(
      (next) => {
        setConfig(next)
        setUnlocked(true)
        void setScreenshotsAllowed(next.allowScreenshots !== false)
      },
      (error) => console.warn("[wipe]", error),
    )
  }, [signedIn])

  useEffect(() => {
    const stops = [
      listen("vm:incoming-call", calls.announce),
      listen("vm:accept-call", calls.announce),
      listen("vm:decline-call", calls.announce),
      listen("vm:call-ended", () => {
        endIncomingSession()
        calls.ended()
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [calls])

  const onCallChange = useCallback(
    (exists: boolean) => {
      setCallExists(exists)
      calls.setExists(exists)
    },
    [calls],
  )

  const shared = signedIn && config !== null
  useEffect(() => {
    if (!shared) return
    return onLockChange((next) => {
      // Signed out in another tab, which the server may not have heard of. Or no PIN fits this tab's lock any more. Not
      // simply opened: with the PIN, the account may have gone too.
      if (!isSignedIn() || (!unlocked && !next.enabled)) location.reload()
      else setConfig(next)
    })
  }, [shared, unlocked])

  const latest = useRef(config)
  latest.current = config
  useEffect(() => {
    if (!signedIn) return
    const isHidden = () => document.visibilityState === "hidden"
    // Kept without a PIN too: another tab may set one while this one is hidden.
    let hiddenAt = isHidden() ? steadyNow() : 0
    const onVisibility = () => {
      const since = hiddenAt
      const now = steadyNow()
      const callSince = calls.since()
      if (isHidden()) hiddenAt = now
      // Whoever left the app during a call comes back to it unlocked. A call that came later doesn't open an app that
      // was due to be locked.
      if (isHidden() || !since || (callSince && callSince <= since)) return
      const lockBy = (next: LockConfig | null) => {
        if (!next?.enabled || !awayTooLong(since, next.autoLockSec, callSince || now)) return false
        setConfig(next)
        setUnlocked(false)
        return true
      }
      // At once: a frame painted in between would show the open chat to whoever picked the phone up.
      const locked = flushSync(() => lockBy(latest.current))
      // A tab that the system had frozen hears only later of what another one has set.
      if (!locked) getLockConfig().then(lockBy, () => {})
    }
    document.addEventListener("visibilitychange", onVisibility)
    return () => document.removeEventListener("visibilitychange", onVisibility)
  }, [signedIn, calls])

  const callShown = !unlocked && callExists
  useLayoutEffect(() => {
    document.body.classList.toggle("vm-locked", !unlocked)
    document.body.classList.toggle("vm-call-shown", callShown)
    if (unlocked) raise("vm:unlocked")
    else {
      silence()
      raise("vm:locked")
    }
    return () => document.body.classList.remove("vm-locked", "vm-call-shown")
  }, [unlocked, callShown])

  const view = config && !unlocked ? lockView(config) : null
  const disguised = view !== null && view !== "pin"
  useLayoutEffect(() => {
    setDisguiseTitle(view ? DISGUISE_TITLES[view] : "")
  }, [view])
  useEffect(() => {
    void setStatusBarDisguised(disguised && !REVIEW_MODE)
  }, [disguised])

  const enabled = config?.enabled === true
  const lock = useCallback(() => {
    if (enabled) setUnlocked(false)
  }, [enabled])

  const unlock = useCallback(async (result: PinResult) => {
    if (result === "duress") {
      await selfDestruct().catch(() => {})
      location.reload()
      return
    }
    markUnlocked()
    setUnlocked(true)
  }, [])

  return { config, unreadable, setConfig, unlocked, view, lock, unlock, onCallChange }
}
