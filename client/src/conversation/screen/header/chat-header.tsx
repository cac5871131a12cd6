/*
 * Renders the two parts of a chat's header: the button with the avatar, name and status, and the
 * row of action buttons. Both read the open chat and its flags, and hide whatever doesn't apply.
 * Most presses name a sheet to onOpen; calls go to start, and search switches state in the
 * screen's tools. The types for sheets and calls are shared with the bars below the header.
 */
import type { GroupRoom } from "@contract/group-calls.ts"
import { memo } from "react"
import type { StartCall } from "@/calls/shared/call-handle.ts"
import { isIOS, isNative } from "@/core/base/platform.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { Avatar, Icon, IconBtn, PremiumStar } from "@/core/ui/kit.ts"
import { useChat, useChatFlags, useOpenScreen } from "../../model/open-screen.ts"
import { typingNames } from "../../model/typing-names.ts"
import { chatFace } from "../../shared/chat-face.ts"
import { canInChat } from "../../shared/chat-rights.ts"
import { ttlLabel } from "../../shared/ttl-label.ts"
import css from "./chat-header.module.css"
import { statusLine } from "./status-line.ts"

/** The sheets that the header and the bars below it lead to. */
export type OpenSheet = "info" | "stats" | "actions" | "requests" | "gift" | "host" | "viewer"

/**
 * A set room takes the group call buttons out of the header, and GroupCallBar then offers to join,
 * unless inThisCall is true. Without start neither of them appears.
 */
export interface CallsHere {
  /** The call that runs in this group. */
  room?: GroupRoom
  start?: StartCall
  /** The person takes part in the call of this chat. */
  inThisCall: boolean
}

interface Opening {
  onOpen: (sheet: OpenSheet) => void
}

/** The recorder of the iOS shell can't make what the viewers play. */
export const canGoLive = () => !(isNative && isIOS) || MediaRecorder.isTypeSupported("video/webm")

/**
 * memo compares props by identity, so onOpen has to stay the same function between renders for it
 * to save anything.
 */
export const ChatIdentity = memo(function ChatIdentity({ offline, onOpen }: Opening & { offline: boolean }) {
  const { chatId } = useOpenScreen()
  const flags = useChatFlags()
  const { isChannel, isDirect, isBot } = flags
  useToday()
  // The line is built inside the selector, which thus yields a plain string: equal lines are equal
  // values, however many objects went into them.
  const status = useChat((chat, app) => statusLine(chat, { flags, offline, typing: typingNames(app, chatId) }))
  const { name, peer, muted, ttl } = useChat((chat) => ({
    name: chat.name,
    peer: chat.peer,
    muted: chat.muted,
    ttl: ttlLabel(chat.ttl_sec),
  }))
  const face = useChat(chatFace)
  // Outside direct chats the spread adds no `online` prop at all.
  const presence = isDirect ? { online: peer?.online } : {}
  const content = (
    <>
      <Avatar user={face} size={40} {...presence} />
      <span className={css.titles}>
        <span className={css.title}>
          {isChannel && <Icon name="megaphone" size={15} />}
          <b>{name}</b>
          {(isDirect || isBot) && <PremiumStar user={peer} size={15} />}
          {muted && <Icon name="bellOff" size={14} className={css.mark} />}
          {ttl && (
            <span title={`Автоудаление: сообщения исчезают ${ttl}`} className={css.mark}>
              <Icon name="timer" size={14} />
            </span>
          )}
        </span>
        <span className={css.status}>{status}</span>
      </span>
    </>
  )
  return (
    <button type="button" className={css.identity} onClick={() => onOpen("info")}>
      {content}
    </button>
  )
})

interface ButtonsProps extends Opening {
  calls: CallsHere
  isLive: boolean
}

export function ChatHeaderButtons({ calls: { room, start }, isLive, onOpen }: ButtonsProps) {
  const screen = useOpenScreen()
  const { isGroup, isChannel, isDirect, isAdmin, blockState, effectiveGate } = useChatFlags()
  const canCallGroup = useChat((chat) => canInChat(chat, "calls"))
  // null means that search is closed, "" that it is open with nothing typed. A press while "abc"
  // is typed gives null, so the text is dropped.
  const toggleSearch = () => screen.tools.setState(({ search }) => ({ search: search === null ? "" : null }))
  // A ban removes the call and broadcast buttons of a group, but a channel's admin keeps the
  // statistics.
  const banned = effectiveGate === "CHAT_BANNED"
  // One to one, any block forbids calls. A group needs the "calls" right, no ban and no running
  // room, since a second call must not start beside the first. Other chats get false.
  const canCall = start && (isDirect ? !blockState : isGroup && !banned && !room && canCallGroup)
  const call = (type: "audio" | "video") => () => start?.(screen.chat(), type)
  return (
    <>
      {canCall && (
        <>
          <IconBtn name="phone" title={isGroup ? "Групповой звонок" : "Аудиозвонок"} onClick={call("audio")} />
          <IconBtn
            name="video"
            title={isGroup ? "Групповой видеозвонок" : "Видеозвонок"}
            className={css.video}
            onClick={call("video")}
          />
        </>
      )}
      {(isChannel || isGroup) && isAdmin && !banned && !isLive && canGoLive() && (
        <IconBtn name="live" title="Начать трансляцию" className={css.roomy} onClick={() => onOpen("host")} />
      )}
      {isChannel && isAdmin && (
        <IconBtn name="chart" title="Статистика канала" className={css.roomy} onClick={() => onOpen("stats")} />
      )}
      <IconBtn name="search" title="Поиск по чату" className={css.roomy} onClick={toggleSearch} />
      <IconBtn name="more" title="Действия" onClick={() => onOpen("actions")} />
    </>
  )
}
