import type { PrivacyReply } from "@contract/privacy.ts"
import { useEffect } from "react"
import { api } from "@/core/api.ts"
import { APP_NAME } from "@/core/config.ts"
import { useDesktopNotifications } from "@/core/desktop-notifications.ts"
import { clearIosNotifications } from "@/core/native.ts"
import { useApp } from "@/core/use-app.ts"
import { setAppTitle } from "./document-title.ts"
import { initFolders } from "./neighbours.ts"

/** The server reckons the quiet hours in the person's own time, which changes when they travel. */
async function tellTimeZone() {
  const here = -new Date().getTimezoneOffset()
  const { quiet_from, tz_min } = await api<PrivacyReply>("/api/privacy")
  if (quiet_from && tz_min !== here) await api("/api/privacy", { method: "PATCH", body: { tz_min: here } })
}

/** What goes on in the background while somebody is signed in. Answers the unread messages to be shown. */
export function useUpkeep(activeId: number | null): number {
  const { ready, user, on, chats } = useApp(({ ready, user, on, chats }) => ({ ready, user, on, chats }))
  const userId = user?.id
  const unread = chats.reduce((sum, chat) => sum + (chat.archived || chat.owner_service ? 0 : (chat.unread ?? 0)), 0)

  useEffect(() => (userId ? initFolders(userId, on) : undefined), [userId, on])

  useEffect(() => {
    if (userId) tellTimeZone().catch(() => {})
  }, [userId])

  useEffect(() => {
    setAppTitle(unread > 0 ? `(${unread}) ${APP_NAME}` : APP_NAME)
    return () => setAppTitle(APP_NAME)
  }, [unread])

  const allRead = ready && unread === 0
  useEffect(() => {
    if (allRead) void clearIosNotifications()
  }, [allRead])

  useDesktopNotifications({ chats, unread, activeId, on, user })
  return unread
}
