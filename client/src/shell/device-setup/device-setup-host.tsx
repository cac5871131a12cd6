import { useEffect, useState } from "react"
import { isAndroidNative, isNative } from "@/core/base/platform.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { listen } from "@/core/base/window-events.ts"
import { callSetupStatus, setCallerProfile } from "@/core/native/native.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { webPushState } from "@/core/notifications/push.ts"
import { useApp } from "@/core/session/use-app.ts"
import { whenScreenFree } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { shownName } from "@/core/ui/person.ts"
import { allPermissionsOk } from "./call-permissions.ts"
import { openTapped } from "./tapped-notifications.ts"

const SetupSheet = isNative
  ? lazyScreen(() => import("./call-setup-sheet.tsx").then((m) => m.CallSetupSheet), { overlay: true })
  : lazyScreen(() => import("./notifications-sheet.tsx").then((m) => m.NotificationsSheet), { overlay: true })

const OFFER_MS = 2500

/** A sheet that comes by itself would take the keyboard, and the next letters with it. */
const isWriting = () => Boolean((document.activeElement as Partial<HTMLInputElement> | null)?.value)

/** Calls and messages that come while the app is closed are offered once on each device. */
function offerOnce(open: () => void): () => void {
  const mark = isNative ? "vm_callsetup_seen" : "vm_webpush_seen"
  let wanted = true
  let stopWaiting = () => {}
  const isDue = async () => {
    if (readKey(mark) !== null) return false
    if (isNative) return isAndroidNative && !allPermissionsOk(await callSetupStatus())
    return ["default", "install"].includes(webPushState())
  }
  const wait = async () => {
    if (!(await isDue()) || !wanted) return
    stopWaiting = whenScreenFree(async () => {
      if (isWriting()) {
        timer = setTimeout(wait, OFFER_MS)
        return
      }
      // Meanwhile another tab may have offered it, or the settings have done it.
      if (!(await isDue()) || !wanted) return
      writeKey(mark, "1")
      open()
    })
  }
  let timer = setTimeout(wait, OFFER_MS)
  return () => {
    wanted = false
    clearTimeout(timer)
    stopWaiting()
  }
}

/** Makes the device ready for calls and messages, and opens what its notifications were about. */
export function DeviceSetupHost() {
  const { id, name, avatar } = useApp(({ user }) => ({
    id: user.id,
    name: shownName(user),
    avatar: user.avatar,
  }))
  const [open, setOpen] = useState(false)

  useEffect(() => {
    if (id) void setCallerProfile({ name, avatarUrl: mediaUrl(avatar) })
  }, [id, name, avatar])

  useEffect(() => offerOnce(() => setOpen(true)), [])
  useEffect(openTapped, [])
  useEffect(() => listen("vm:notify-setup", () => setOpen(true)), [])

  return open && <SetupSheet open onClose={() => setOpen(false)} />
}
