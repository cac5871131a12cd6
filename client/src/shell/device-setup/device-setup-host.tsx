import type { SwOpenMessage } from "@contract/push.ts"
import { useEffect, useState } from "react"
import { isAndroidNative, isNative } from "@/core/base/platform.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import { internalRoute, openInternal } from "@/core/links/links.ts"
import { callSetupStatus, setCallerProfile } from "@/core/native/native.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { webPushState } from "@/core/notifications/push.ts"
import { useApp } from "@/core/session/use-app.ts"
import { whenScreenFree } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import { allPermissionsOk } from "./call-permissions.ts"
import { CallSetupSheet } from "./call-setup-sheet.tsx"
import { NotificationsSheet } from "./notifications-sheet.tsx"

const OFFER_MS = 2500
const OPEN_MS = 600

const openOrder = (id: number) => raise("vm:open-wallet", { p2p: "deals", deal: id })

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
      // Meanwhile another tab may have offered it, or the settings have done it.
      if (!(await isDue()) || !wanted) return
      writeKey(mark, "1")
      open()
    })
  }
  const timer = setTimeout(wait, OFFER_MS)
  return () => {
    wanted = false
    clearTimeout(timer)
    stopWaiting()
  }
}

/** A notification that found no open window starts the app with what it was about. */
function openStartAddress(): (() => void) | undefined {
  const query = new URLSearchParams(location.search)
  const idOf = (key: string) => Number(query.get(key)) || 0
  const [chat, order, dispute] = [idOf("chat"), idOf("p2p"), idOf("p2pcase")]
  if (!chat && !order && !dispute) return undefined
  history.replaceState(history.state, "", location.pathname)
  const timer = setTimeout(() => {
    if (chat) raise("vm:open-chat", chat)
    else if (dispute) raise("vm:open-case", dispute)
    else openOrder(order)
  }, OPEN_MS)
  return () => clearTimeout(timer)
}

/** A notification was tapped while this window was open. */
function onWorkerMessage({ data }: MessageEvent<SwOpenMessage | null>) {
  if (data?.type === "vm:open-chat" && data.chat_id) raise("vm:open-chat", Number(data.chat_id))
  else if (data?.type === "vm:open-p2p" && data.order_id) openOrder(Number(data.order_id))
  else if (data?.type === "vm:open-case" && data.order_id) raise("vm:open-case", Number(data.order_id))
  else if (data?.type === "vm:open-link" && data.url) openInternal(internalRoute(data.url))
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
  useEffect(openStartAddress, [])
  useEffect(() => listen("vm:notify-setup", () => setOpen(true)), [])
  useEffect(() => {
    const { serviceWorker } = navigator
    serviceWorker?.addEventListener("message", onWorkerMessage)
    return () => serviceWorker?.removeEventListener("message", onWorkerMessage)
  }, [])

  const SetupSheet = isNative ? CallSetupSheet : NotificationsSheet
  return <SetupSheet open={open} onClose={() => setOpen(false)} />
}
