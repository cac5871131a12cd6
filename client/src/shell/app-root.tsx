import { type ReactNode, useCallback, useEffect, useRef, useState } from "react"
import { getAccessToken, isSignedIn, onAuthChange } from "@/core/net/session.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import { loadMoreIcons } from "@/core/ui/icon.tsx"
import { ToastProvider } from "@/core/ui/kit.ts"
import { LazyFrame, lazyScreen, preload } from "@/core/ui/lazy-screen.tsx"
import { useOutOfPage } from "@/core/ui/take-out.ts"
import { isSelfDestructing } from "@/core/vault/lock.ts"
import { AuthScreen, ChatsTab } from "@/first-screens.ts"
import css from "./app-root.module.css"
import { LockViews } from "./shared/lock/lock-views.tsx"
import { NoStorage } from "./shared/lock/no-storage.tsx"
import { useLockGate } from "./shared/lock/use-lock-gate.ts"
import { ShellSkeleton } from "./shell-skeleton.tsx"
import { SignedOut, useEntry } from "./signed-out.tsx"

const SignedIn = lazyScreen(async () => {
  const [{ SignedIn }] = await Promise.all([import("./signed-in.tsx"), loadMoreIcons()])
  return SignedIn
})
const WAITING = { waiting: <ShellSkeleton /> }

/** What comes next is on its way while the lock's settings are read. */
function begin(): boolean {
  const signedIn = isSignedIn()
  if (signedIn) preload(SignedIn, ChatsTab)
  else preload(AuthScreen)
  return signedIn
}

/** The on-screen keyboard makes the app shorter: the field that called it may then lie below the edge. */
function keepFieldInSight(app: HTMLElement) {
  let height = 0
  const watch = new ResizeObserver(() => {
    const shorter = app.clientHeight < height
    height = app.clientHeight
    const field = document.activeElement
    if (!shorter || !field || !app.contains(field)) return
    // The browser has moved the whole page up for the keyboard, before the app made room for it.
    document.documentElement.scrollIntoView()
    field.scrollIntoView({ block: "nearest" })
  })
  watch.observe(app)
  return () => watch.disconnect()
}

interface BehindLockProps {
  locked: boolean
  onFocus?: () => void
  children: ReactNode
}

function BehindLock({ locked, ...rest }: BehindLockProps) {
  const app = useRef<HTMLDivElement>(null)
  useOutOfPage(app, locked)
  useEffect(() => keepFieldInSight(app.current!), [])
  return <div ref={app} className={css.app} {...rest} />
}

/** The messenger: the app lock before the app, and in it the signed-in or the signed-out screens. */
export function AppRoot() {
  const [signedIn, setSignedIn] = useState(begin)
  const [notice, setNotice] = useState("")
  const entry = useEntry(signedIn)
  const gate = useLockGate(signedIn)
  const { config, unreadable, setConfig, unlocked, lock, onCallChange } = gate

  useEffect(() => onAuthChange(() => setSignedIn(getAccessToken() !== null || isSignedIn())), [])

  const onLoggedOut = useCallback((reason?: string) => {
    setSignedIn(false)
    if (reason && !isSelfDestructing()) setNotice(reason)
  }, [])

  const onAuth = useCallback(() => {
    setNotice("")
    setSignedIn(true)
  }, [])

  if (!config) {
    return (
      unreadable && (
        <div className={css.app}>
          <NoStorage />
        </div>
      )
    )
  }
  return (
    <>
      <BehindLock
        locked={!unlocked}
        // Whoever fills in a form here is about to sign in.
        onFocus={signedIn ? undefined : () => preload(SignedIn, ChatsTab)}
      >
        <ToastProvider>
          <ErrorBoundary name="app">
            {signedIn ? (
              <LazyFrame value={WAITING}>
                <SignedIn
                  onLoggedOut={onLoggedOut}
                  onLockConfigChanged={setConfig}
                  lockEnabled={config.enabled}
                  onLock={lock}
                  onCallChange={onCallChange}
                />
              </LazyFrame>
            ) : (
              <SignedOut entry={entry} notice={notice} onAuth={onAuth} />
            )}
          </ErrorBoundary>
        </ToastProvider>
      </BehindLock>
      <LockViews {...gate} />
    </>
  )
}
