import { Activity, useEffect, useRef, useState } from "react"
import { inviteFromPath, shouldShowWelcome } from "@/account/shared/invite.ts"
import { useOthersSignIn } from "@/account/shared/session-guard.ts"
import { isNative } from "@/core/base/platform.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { AuthScreen, WelcomeScreen } from "@/first-screens.ts"

/** How the person came here; read at the start, before the address changes. */
function readEntry(signedIn: boolean) {
  const query = new URLSearchParams(location.search)
  const invite = isNative || signedIn ? null : inviteFromPath()
  const register = query.get("tab") === "register"
  // Whoever follows a computer's QR code is about to enter.
  const qr = /^\/qr\/?$/.test(location.pathname)
  const welcome = !register && !qr && !isNative && !signedIn && (invite !== null || shouldShowWelcome())
  return { invite, register, welcome, ref: query.get("ref") }
}

/** Belongs to the app root: a later sign-out finds the screens as they were. */
export function useEntry(signedIn: boolean) {
  const [{ invite: invited, register, welcome: welcomeFirst, ref }] = useState(() => readEntry(signedIn))
  const [invite, setInvite] = useState(invited)
  const [welcome, setWelcome] = useState(welcomeFirst)
  const [tab, setTab] = useState<"login" | "register" | undefined>(register || invited ? "register" : "login")

  useEffect(() => {
    if (ref !== null) {
      writeKey("vm_ref", ref)
      history.replaceState(history.state, "", location.pathname)
    } else if (invited?.contact && !readKey("vm_ref")) writeKey("vm_ref", invited.name)
  }, [ref, invited])

  /** Whoever signs out later has an account, and the invitation has been followed. */
  const forget = () => {
    setInvite(null)
    setTab("login")
    if (register) history.replaceState(history.state, "", location.pathname)
  }
  return { invite, welcome, setWelcome, tab, setTab, forget }
}

interface Props {
  entry: ReturnType<typeof useEntry>
  notice: string
  onAuth: () => void
}

export function SignedOut({ entry, notice, onAuth }: Props) {
  const { invite, welcome, setWelcome, tab, setTab, forget } = entry
  const [welcomeFirst] = useState(welcome)
  const [overForm, setOverForm] = useState(false)
  const goTo = (next: typeof tab) => {
    setTab(next)
    setWelcome(false)
    setOverForm(false)
  }
  const getApp = () => {
    setWelcome(true)
    setOverForm(true)
  }
  // Who looks for the app in the middle of a form finds it again as it was.
  const formOpened = useRef(false)
  formOpened.current ||= !welcome
  useDismiss(LEVELS.screen, () => goTo(undefined), welcome && overForm)
  useOthersSignIn(!formOpened.current)
  const invited = invite ? `После входа откроется ${invite.contact ? "чат с " : ""}@${invite.name}` : ""
  return (
    <>
      {welcome && (
        <WelcomeScreen invite={invite} onContinue={() => goTo("login")} onRegister={() => goTo("register")} />
      )}
      {formOpened.current && (
        <Activity mode={welcome ? "hidden" : "visible"}>
          <AuthScreen
            notice={notice || invited}
            initialTab={tab}
            onAuth={() => {
              forget()
              onAuth()
            }}
            onBack={welcomeFirst ? () => setWelcome(true) : undefined}
            onGetApp={isNative ? undefined : getApp}
          />
        </Activity>
      )}
    </>
  )
}
