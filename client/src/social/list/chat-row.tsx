import type { Chat } from "@contract/chat.ts"
import { memo, type PointerEvent } from "react"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import { isMutedChat } from "@/conversation/shared/chat-rights.ts"
import { getDraft } from "@/conversation/shared/drafts.ts"
import { readAhead } from "@/conversation/shared/kept-messages.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { countText } from "@/core/base/format.ts"
import { isExchangeBot } from "@/core/chats/chat-list.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { useUnexpired } from "@/core/hooks/use-unexpired.ts"
import { cls } from "@/core/ui/cls.ts"
import { useLongPress } from "@/core/ui/gestures.ts"
import { Avatar, Icon, PremiumStar } from "@/core/ui/kit.ts"
import { useChatPreview } from "./chat-preview.ts"
import css from "./chat-row.module.css"
import { ReadTicks } from "./read-ticks.tsx"
import { type SwipeAction, useRowSwipe } from "./row-swipe.ts"

/** One object for all rows and for the list's whole life: a new one would draw every row anew. */
export interface ChatRowActions {
  onOpen(chat: Chat): void
  onActions(chat: Chat, point: { x: number; y: number }): void
  /**
   * Null means there is nothing to do in that direction, and SwipeLabels then leaves that side
   * bare. Both are asked per chat, so the answer may differ from row to row.
   */
  swipeLeft(chat: Chat): SwipeAction | null
  swipeRight(chat: Chat): SwipeAction | null
}

interface ChatRowProps {
  chat: Chat
  /** The chat is open beside the list. */
  active?: boolean
  /** Somebody else is typing. */
  typing?: boolean
  /**
   * Compared with the last message's sender to decide whether the read ticks belong on the row.
   */
  meId: number
  actions: ChatRowActions
}

export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  const { chat, active = false, typing = false, meId, actions } = props
  const last = chat.last_message
  // Null for groups, channels, bots and the saved chat, so that neither the online mark nor the
  // premium star shows on them.
  const peer = chat.type === "direct" && !chat.saved ? chat.peer : null
  const unread = chat.unread ?? 0
  // Muting changes the look, not the count: the badge keeps its number but turns "muted", and the
  // time loses its fresh colour.
  const muted = isMutedChat(chat)
  // The result is dropped on purpose. The call is there for redrawing, since memo would otherwise
  // let the time's text stand when the day turns.
  useToday()

  const [run] = useAction((action: SwipeAction) => action.run())
  // Passed as a function, so the actions are worked out from the chat when the swipe asks for
  // them, not stored beforehand.
  const swipe = useRowSwipe(
    () => ({ swipeLeft: actions.swipeLeft(chat), swipeRight: actions.swipeRight(chat) }),
    (action) => void run(action),
  )
  const hold = useLongPress(
    (event) => {
      // The same pointer down started the swipe as well. It has to let go before the menu opens,
      // or the finger's further moves could still drag the row.
      swipe.drop()
      actions.onActions(chat, { x: event.clientX, y: event.clientY })
    },
    { contextMenu: true },
  )
  // The button has room for one handler, so both gestures get the event from here. Leaving one out
  // would silently disable that gesture.
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    // Starts on the press, ahead of the click that opens the chat. It also runs when the press
    // turns out to be a hold or a swipe.
    readAhead(chat.id)
    hold.onPointerDown(event)
    swipe.onPointerDown(event)
  }

  // A pin and a badge share one place: the pin shows only at zero unread. Likewise the shield wins
  // over the bot icon, and the crossed bell over the "mentions" sign.
  return (
    <li className={css.row}>
      {swipe.open && <SwipeLabels {...swipe.open} />}
      <button
        type="button"
        className={cls(css.face, active && css.active)}
        aria-current={active || undefined}
        onPointerDown={onPointerDown}
        onContextMenu={hold.onContextMenu}
        onClick={() => actions.onOpen(chat)}
      >
        <Avatar user={chatFace(chat)} size={52} {...(peer?.online && { online: true })} />
        <span className={css.text}>
          <span className={css.line}>
            {chat.type === "channel" && <Icon name="megaphone" size={15} className={css.mark} />}
            <span className={css.name}>{chat.name}</span>
            <PremiumStar user={peer} size={15} />
            {isExchangeBot(chat) ? (
              <Icon name="shield" size={15} className={css.mark} />
            ) : (
              chat.type === "bot" && !chat.peer?.face && <Icon name="bot" size={15} className={css.mark} />
            )}
            {chat.muted ? (
              <Icon name="bellOff" size={14} className={css.mark} />
            ) : (
              chat.notify_mode === "mentions" && <Icon name="at" size={14} className={css.mark} />
            )}
            <time className={cls(css.time, unread > 0 && !muted && css.fresh)}>{formatListTime(last?.created_at)}</time>
          </span>
          <span className={css.line}>
            <Preview chat={chat} active={active} typing={typing} meId={meId} />
            {unread > 0 ? (
              <span
                className={cls("badge", css.badge, muted && "muted")}
                // Read out after the last words, a bare number would belong to them.
                role="img"
                aria-label={`непрочитано: ${countText(unread)}`}
              >
                {countText(unread)}
              </span>
            ) : (
              chat.pinned_at && <Icon name="pin" size={15} className={css.mark} />
            )}
          </span>
        </span>
      </button>
    </li>
  )
})

/**
 * The order matters: the exchange bot keeps its own line even if blocked, and a blocked chat says
 * so before its type is looked at.
 */
function emptyText(chat: Chat): string {
  if (isExchangeBot(chat)) return "Обмен валюты внутри мессенджера"
  if (chat.blocked) return "Пользователь заблокирован"
  return chat.type === "channel" ? "Постов пока нет" : "Нет сообщений"
}

/**
 * Both hooks run before the first early return, because React needs the same hooks in the same
 * order at each draw.
 */
function Preview({ chat, active, typing, meId }: Omit<ChatRowProps, "actions">) {
  // The hook works on lists, hence the wrapping. With no message, or with one that has expired,
  // last is undefined, which also takes the ticks away.
  const [last] = useUnexpired(chat.last_message ? [chat.last_message] : [])
  const preview = useChatPreview(chat, last)
  if (typing) return <span className={cls(css.preview, css.typing)}>печатает…</span>
  // The open chat shows no draft here. When it stops being active the changed prop draws the row
  // anew, and the draft is read then.
  const draft = active ? "" : getDraft(chat.id)
  if (draft) {
    return (
      <span className={css.preview}>
        <span className={css.draft}>Черновик: </span>
        {draft.replace(/\s+/g, " ")}
      </span>
    )
  }
  // Ticks stand only by the user's own last message, and not in channels or the saved chat, nor by
  // system messages. A missing message fails the first comparison.
  const ticks = last?.sender_id === meId && last.type !== "system" && chat.type !== "channel" && !chat.saved
  return (
    <>
      {ticks && <ReadTicks chat={chat} last={last} meId={meId} />}
      <span className={css.preview}>{preview === "" ? emptyText(chat) : preview}</span>
    </>
  )
}

/**
 * Lies behind the row and shows what the swipe will do. It is hidden from screen readers, and the
 * icon leads on one side and trails on the other.
 */
function SwipeLabels({ swipeLeft, swipeRight }: { swipeLeft: SwipeAction | null; swipeRight: SwipeAction | null }) {
  return (
    <span className={css.behind} aria-hidden="true">
      {swipeRight && (
        <span className={css.toRight}>
          <Icon name={swipeRight.icon} size={22} />
          {swipeRight.label}
        </span>
      )}
      {swipeLeft && (
        <span className={css.toLeft}>
          {swipeLeft.label}
          <Icon name={swipeLeft.icon} size={22} />
        </span>
      )}
    </span>
  )
}
