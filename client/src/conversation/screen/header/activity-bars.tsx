/*
 * Draws the strips that tell of something going on in a chat: requests to join, a group call, a
 * live broadcast. Each exported bar decides for itself whether it has anything to show and returns
 * null if not. The markup is left to ActivityBar, which gets only texts, an icon and a press
 * handler. Requests and broadcasts open a sheet through onOpen, while the call bar calls start
 * directly.
 */
import type { LiveState } from "@contract/broadcasts.ts"
import type { ReactNode } from "react"
import { pluralRu } from "@/core/base/format.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { useChat, useOpenScreen } from "../../model/open-screen.ts"
import { hasAdminRight, memberCountText } from "../../shared/chat-rights.ts"
import css from "./bars.module.css"
import type { CallsHere, OpenSheet } from "./chat-header.tsx"

interface BarProps {
  /** None: a dot that says "now". */
  icon?: IconName
  title: ReactNode
  text: ReactNode
  label: string
  onClick: () => void
}

function ActivityBar({ icon, title, text, label, onClick }: BarProps) {
  return (
    <button type="button" className={css.bar} onClick={onClick}>
      {icon ? <Icon name={icon} size={20} className={css.icon} /> : <i className={css.dot} />}
      <span className={css.lines}>
        <b>{title}</b>
        <span>{text}</span>
      </span>
      <span className={css.label}>{label}</span>
    </button>
  )
}

interface Opening {
  onOpen: (sheet: OpenSheet) => void
}

export function RequestsBar({ onOpen }: Opening) {
  // Every failed condition, and a missing count, ends as 0, so people without the "invite" right
  // see no bar.
  const requests = useChat((chat) => (chat.type === "group" && hasAdminRight(chat, "invite") && chat.requests) || 0)
  if (!requests) return null
  return (
    <ActivityBar
      icon="users"
      title={`${pluralRu(requests, "заявка", "заявки", "заявок")} на вступление`}
      text="Примите — и ваше устройство передаст ключ шифрования"
      label="Открыть"
      onClick={() => onOpen("requests")}
    />
  )
}

export function GroupCallBar({ calls: { room, start, inThisCall } }: { calls: CallsHere }) {
  const screen = useOpenScreen()
  // Nothing to join without a room, no way to join without start, and no need to for someone
  // already inside.
  if (!room || !start || inThisCall) return null
  const { voice, call_type = "audio", participants = [], hands = [] } = room
  // Hands count in voice rooms only: three of them add " · рук поднято: 3" to the member count,
  // and an ordinary call adds nothing.
  const raised = voice && hands.length > 0 ? ` · рук поднято: ${hands.length}` : ""
  return (
    <ActivityBar
      icon={voice ? "headphones" : call_type === "video" ? "video" : "phone"}
      title={voice ? "Голосовой чат" : call_type === "video" ? "Групповой видеозвонок" : "Групповой звонок"}
      text={memberCountText(participants.length) + raised}
      label={voice ? "Войти" : "Присоединиться"}
      onClick={() => start(screen.chat(), voice ? "voice" : call_type)}
    />
  )
}

export function LiveBar({ live, onOpen }: Opening & { live: LiveState | null }) {
  const myId = useApp((app) => app.user.id)
  if (!live) return null
  // A broadcast without a host compares undefined with the person's id, so it opens as "viewer".
  const isHost = live.host?.id === myId
  return (
    <ActivityBar
      title={live.title || "Прямой эфир"}
      text={pluralRu(live.viewers ?? 0, "зритель", "зрителя", "зрителей")}
      label={isHost ? "Вернуться" : "Смотреть"}
      onClick={() => onOpen(isHost ? "host" : "viewer")}
    />
  )
}
