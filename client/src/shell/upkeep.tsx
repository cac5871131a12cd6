import type { Chat } from "@contract/chat.ts"
import type { PrivacyReply } from "@contract/privacy.ts"
import { useEffect } from "react"
import { APP_NAME } from "@/core/base/config.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { clearIosNotifications } from "@/core/native/native.ts"
import { api } from "@/core/net/api.ts"
import { useDesktopNotifications } from "@/core/notifications/desktop-notifications.ts"
import { useApp } from "@/core/session/use-app.ts"
import { initFolders, refreshFolders } from "@/social/shared/folders.ts"
import { setAppTitle } from "./shared/document-title.ts"
import { useNoDrops } from "./use-no-drops.ts"

export const countUnread = ({ chats }: { chats: Chat[] }) =>
  chats.reduce((sum, chat) => sum + (chat.archived || chat.owner_service ? 0 : (chat.unread ?? 0)), 0)

/** The server reckons the quiet hours in the person's own time, which changes when they travel. */
async function tellTimeZone() {
  const here = -new Date().getTimezoneOffset()
  const { quiet_from, tz_min } = await api<PrivacyReply>("/api/privacy")
  if (quiet_from && tz_min !== here) await api("/api/privacy", { method: "PATCH", body: { tz_min: here } })
}

/** What goes on unseen while somebody is signed in. Apart from the frame, which need not follow every message. */
export function Upkeep({ chatId }: { chatId: number | null }) {
  const { user, on, chats, connected } = useApp(({ user, on, chats, connected }) => ({ user, on, chats, connected }))
  const userId = user?.id
  const unread = countUnread({ chats })
  const today = useToday()
  useNoDrops()

  useEffect(() => (userId ? initFolders(userId, on) : undefined), [userId, on])
  useEffect(() => {
    if (userId && connected) void refreshFolders(userId)
  }, [userId, connected])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another time zone is another beginning of the day
  useEffect(() => {
    if (userId) tellTimeZone().catch(() => {})
  }, [userId, today])

  useEffect(() => {
    setAppTitle(unread > 0 ? `(${unread}) ${APP_NAME}` : APP_NAME)
    return () => setAppTitle(APP_NAME)
  }, [unread])

  const allRead = unread === 0
  useEffect(() => {
    if (allRead) void clearIosNotifications()
  }, [allRead])

  useDesktopNotifications({ chats, unread, activeId: chatId, on, user })
  return null
}
