/*
 * Small pieces that a message row puts around its content: quotes, the line with time and state,
 * reactions, access chips, the comments button and the bar of an unsent message. They draw what
 * they are given and pass presses to the caller. The bar alone reaches outside its own markup: all
 * mounted bars share a counter that sets a class on the page's body.
 */
import type { PostAccess, Reaction } from "@contract/message.ts"
import { type ReactNode, useLayoutEffect } from "react"
import { formatTime } from "@/core/base/dates.ts"
import { pluralRu } from "@/core/base/format.ts"
import { cls } from "@/core/ui/cls.ts"
import type { Point } from "@/core/ui/gestures.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Chevron, Icon } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { type ChatMessage, hasServerId, type ReplyQuote, type StoryReplyRef } from "../shared/message.ts"
import css from "./bubble-parts.module.css"
import type { MessageRowProps, RowActions } from "./row-props.ts"

/** "950", "1.5K", "15K", "2.5M": never more than there are. */
function compactCount(n: number): string {
  // Rounds down to one decimal: 1999 gives 1.999, then 19 tenths, then "1.9K". Ordinary rounding
  // would say "2.0K", more than there are.
  const tenths = (unit: number) => (Math.floor((n / unit) * 10) / 10).toFixed(1)
  if (n >= 1_000_000) return `${tenths(1_000_000)}M`
  // From ten thousand on the decimal is dropped: 12 999 becomes "12K", and 999 999 stays "999K"
  // rather than turning into a million.
  if (n >= 10_000) return `${Math.floor(n / 1000)}K`
  return n >= 1000 ? `${tenths(1000)}K` : String(n)
}

export function Quote({ quote, onPress }: { quote: ReplyQuote; onPress?: (id: number) => void }) {
  return (
    <button type="button" className={css.quote} onClick={() => onPress?.(quote.id)}>
      <b>{quote.name || "Сообщение"}</b>
      <span>{quote.preview || "…"}</span>
    </button>
  )
}

/**
 * Partial makes the lookup possibly undefined, so a kind not listed here falls back to the general
 * word for a story.
 */
const STORY_KINDS: Partial<Record<string, string>> = { image: "Фото", video: "Видео", text: "Текст" }

export function StoryQuote({ story, mine }: { story: StoryReplyRef; mine: boolean }) {
  const { reaction, text, kind } = story
  return (
    <div className={css.quote}>
      <b>{mine ? "Ответ на историю" : "Ответил(а) на вашу историю"}</b>
      <span>
        {reaction && `${reaction} `}
        {text || (STORY_KINDS[kind] ?? "История")}
      </span>
    </div>
  )
}

interface MarkProps {
  icon: IconName
  title: string
  className?: string
}

function Mark({ icon, title, className }: MarkProps) {
  return (
    <span className={className} role="img" aria-label={title} title={title}>
      <Icon name={icon} size={15} />
    </span>
  )
}

/**
 * The order decides: a retry under way shows as sending even if an earlier failure is still noted,
 * and a read outranks a delivery.
 */
function sendMark({ msg, delivered }: MessageRowProps): ReactNode {
  if (msg.pending || msg.saving) return <Mark icon="refresh" title="Отправляется" />
  if (msg.failed) return <Mark icon="warn" title="Не отправлено" className={css.red} />
  // The sender's own entry among the reads doesn't make a message read.
  if (msg.reads.some(({ user_id }) => user_id !== msg.sender_id)) {
    return <Mark icon="checks" title="Прочитано" className={css.read} />
  }
  return delivered ? <Mark icon="checks" title="Доставлено" /> : <Mark icon="check" title="Отправлено" />
}

/** When, and what became of it. */
export function MetaLine(props: MessageRowProps) {
  // The send mark is for one's own messages. A channel post loses it once it has a server id,
  // except while a change to it is being saved.
  const { msg, mine, isChannel } = props
  const { meta, views } = msg
  return (
    <span className={css.meta}>
      {meta.ephemeral && <Mark icon="shield" title="Хранится только на устройствах" />}
      {isChannel && meta.author && <span className={css.author}>{meta.author}</span>}
      {isChannel && views !== undefined && (
        <>
          <Mark icon="eye" title="Просмотры" />
          <span>{compactCount(views)}</span>
        </>
      )}
      {msg.edited_at && "изм. "}
      {formatTime(msg.created_at)}
      {mine && (msg.saving || !(isChannel && hasServerId(msg))) && sendMark(props)}
    </span>
  )
}

interface ReactionsProps {
  reactions: Reaction[]
  /** Where the chip is: the middle of its upper edge. */
  onReact: (emoji: string, at: Point) => void
}

export function ReactionsRow({ reactions, onReact }: ReactionsProps) {
  // The emoji serves as the key, so the list must hold each one once, with its count.
  return reactions.map(({ emoji, count, me }) => (
    <button
      key={emoji}
      type="button"
      className={cls(css.reaction, me && css.me)}
      aria-pressed={me}
      onClick={({ currentTarget }) => {
        // Measured at the press, as the row may have scrolled since it was drawn. The numbers are
        // relative to the viewport: left 100 and width 40 give x 120.
        const { left, width, top } = currentTarget.getBoundingClientRect()
        onReact(emoji, { x: left + width / 2, y: top })
      }}
    >
      {emoji}
      <span>{count}</span>
    </button>
  ))
}

/** `price` in millionths of the currency. */
function accessText({ price }: PostAccess, isAdmin?: boolean): string {
  // No price, or a price of 0, means access by subscription.
  if (!price) return "Для подписчиков"
  // An admin sees the amount, 2 500 000 being passed on as 2.5; a reader who sees this chip is
  // told that the post is open.
  return isAdmin ? `Платный · ${fmtCoin(price / 1_000_000)}` : "Платный пост · открыт"
}

export function PostChips({ paid, access, isAdmin }: { paid?: boolean; access?: PostAccess; isAdmin?: boolean }) {
  return (
    <div className={css.chips}>
      {paid && (
        <span className="chip green">
          <Icon name="check" size={13} />
          Оплачено
        </span>
      )}
      {access && (
        <span className="chip amber">
          <Icon name="lock" size={13} />
          {accessText(access, isAdmin)}
        </span>
      )}
    </div>
  )
}

/**
 * Zero or a missing count invites the first comment instead of naming a number.
 */
export function CommentsButton({ count = 0, onPress }: { count?: number; onPress: () => void }) {
  return (
    <button type="button" className={css.comments} onClick={onPress}>
      <Icon name="chat" size={18} />
      {count > 0 ? pluralRu(count, "комментарий", "комментария", "комментариев") : "Прокомментировать"}
      <Chevron />
    </button>
  )
}

interface FailedProps {
  part: ChatMessage
  /** The row's own: an album as a whole. */
  msg: ChatMessage
  actions: RowActions
}

/**
 * Also compared with the stored reason below, so that a failure with no better explanation isn't
 * said twice.
 */
const NOT_SENT = "Не отправлено"

/**
 * How many bars are mounted now. Shared by the whole module, because one bar leaving must not take
 * the class from the others.
 */
let bars = 0

/** Toasts make room for the buttons. Looked for by the styles, they would cost every key press in a long chat. */
function useRoomBelowToasts(): void {
  // A layout effect runs before the browser paints, so the toasts don't visibly jump after the bar
  // appears.
  useLayoutEffect(() => {
    const count = (more: number) => {
      bars += more
      document.body.classList.toggle("vm-unsent", bars > 0)
    }
    count(1)
    // With two bars the count goes 1, 2; when one unmounts it falls to 1 and the class stays, and
    // at 0 it is removed.
    return () => count(-1)
  }, [])
}

export function FailedBar({ part, msg, actions }: FailedProps) {
  useRoomBelowToasts()
  // The reason comes from the single part that failed, while both buttons act on the whole row, so
  // a retry or removal takes in the full album.
  const { failed, netFail } = part
  const text = netFail ? "Нет связи — отправится само, когда она появится" : NOT_SENT
  return (
    <div className={css.unsent} aria-live="polite">
      <span>
        {text}
        {failed !== NOT_SENT && ` · ${failed}`}
      </span>
      <span className={css.choices}>
        <button type="button" onClick={() => actions.onRetry?.(msg)}>
          Повторить
        </button>
        <button type="button" onClick={() => actions.onRemove?.(msg)}>
          Удалить
        </button>
      </span>
    </div>
  )
}
