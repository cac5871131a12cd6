import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { useEffect, useRef } from "react"
import { parseServerTime } from "../base/dates.ts"
import { desktopBridge } from "../base/platform.ts"
import type { SocketActions } from "../chats/app-store.ts"

export interface DesktopNotice {
  chats: Chat[]
  /** What the badge shows. */
  unread: number
  activeId: number | null | undefined
  on: SocketActions["on"]
  user: User | null | undefined
}

export function isMuteActive(chat: Pick<Chat, "muted_until">): boolean {
  const until = parseServerTime(chat.muted_until)
  return until !== null && until.getTime() > Date.now()
}

function minutesOf(time: string | null | undefined): number {
  const [, hours, minutes] = /^(\d\d):(\d\d)$/.exec(time ?? "") ?? []
  return Number(hours) * 60 + Number(minutes)
}

/** The window may span midnight; bounds that are equal or can't be read mean that there is none. */
export function inQuietHours(
  from: string | null | undefined,
  to: string | null | undefined,
  now: Date = new Date(),
): boolean {
  const [start, end] = [minutesOf(from), minutesOf(to)]
  if (Number.isNaN(start) || Number.isNaN(end) || start === end) return false
  const time = now.getHours() * 60 + now.getMinutes()
  return start < end ? time >= start && time < end : time >= start || time < end
}

/** Badge and system notifications of the desktop shell; elsewhere it does nothing. */
export function useDesktopNotifications(notice: DesktopNotice): void {
  const current = useRef(notice)
  current.current = notice
  const { unread, on, user } = notice
  const userId = user?.id

  useEffect(() => {
    if (!desktopBridge) return
    void import("./desktop-notifier.ts").then(({ showBadge }) => showBadge(unread))
  }, [unread])

  // Signed out: the taskbar must not go on counting somebody's messages.
  useEffect(() => () => desktopBridge?.setBadge?.(0, null), [])

  useEffect(() => {
    if (!desktopBridge || !userId) return
    let stop: (() => void) | undefined
    let wanted = true
    void import("./desktop-notifier.ts").then(({ notifyDesktop }) => {
      if (wanted) stop = notifyDesktop(on, userId, () => current.current)
    })
    return () => {
      wanted = false
      stop?.()
    }
  }, [on, userId])
}
