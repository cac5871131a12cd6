/*
 * Draws one message of a chat. Gifts, system notices, calls and deals replace the row altogether;
 * anything else becomes a row with its selection mark, face, bubble and bar for a failed sending.
 * `MessageRow` settles the classes and the state of the row and hands the same props on to
 * `Bubble`, which stacks the parts inside. Nothing here keeps state: the props decide what is
 * drawn, and touches go through the gesture handlers to `actions`.
 */
import { type CSSProperties, memo, type ReactNode } from "react"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Icon, PremiumStar } from "@/core/ui/kit.ts"
import { LazyFrame } from "@/core/ui/lazy-screen.tsx"
import { nameHue } from "@/core/ui/person.ts"
import { EscrowMsgCard } from "@/screens.ts"
import { captionOf } from "../shared/copy-text.ts"
import { type ChatMessage, hasServerId } from "../shared/message.ts"
import { BotButtons } from "./bot-buttons.tsx"
import { BubbleContent, lookOf } from "./bubble-content.tsx"
import { CommentsButton, FailedBar, MetaLine, PostChips, Quote, ReactionsRow, StoryQuote } from "./bubble-parts.tsx"
import { CallBubble } from "./cards/call-bubble.tsx"
import { CallRequestBubble } from "./cards/call-request-bubble.tsx"
import { GiftCard } from "./cards/gift-card.tsx"
import { LinkButton } from "./cards/link-button.tsx"
import css from "./message-row.module.css"
import { onBubbleDoubleClick, onBubbleMenu, onBubblePress } from "./row-gestures.ts"
import type { MessageRowProps } from "./row-props.ts"
import { Translation } from "./translation.tsx"

/** What stands in place of a whole row. */
function standsAlone({ msg, mine, myId, actions }: MessageRowProps): ReactNode {
  const { id, payload, meta } = msg
  // Null sends the caller on to the ordinary row. The three kinds are singled out first, so once
  // gift and system have returned, only a deal is left at the end.
  if (payload.t !== "system" && payload.t !== "gift" && payload.t !== "escrow") return null
  if (payload.t === "gift") return <GiftCard msg={msg} gift={payload.gift} myId={myId} />
  // A request for a call is looked at before a call, so it wins if `meta` carries both.
  if (payload.t === "system" && meta.call_request) {
    return <CallRequestBubble msg={msg} request={meta.call_request} mine={mine} onCallBack={actions.onCallBack} />
  }
  if (payload.t === "system" && meta.call) {
    return <CallBubble msg={msg} call={meta.call} mine={mine} onCallBack={actions.onCallBack} />
  }
  // Used twice: as the whole of a plain system message, and as what is handed to the frame to show
  // while the deal card is waited for. It has the same `msg-` id as a full row, so the message can
  // be found on the page either way.
  const notice = (
    <div id={`msg-${id}`} className={css.notice}>
      <span>{payload.text || (payload.t === "escrow" ? "Сделка" : "")}</span>
    </div>
  )
  if (payload.t === "system") return notice
  return (
    <LazyFrame value={{ waiting: notice }}>
      <EscrowMsgCard msg={msg} escrow={payload.escrow} />
    </LazyFrame>
  )
}

/**
 * The message itself comes before its album parts, and of those the first failed one counts.
 * Undefined means that nothing failed.
 */
const failedPartOf = (msg: ChatMessage) => (msg.failed ? msg : msg.albumItems?.find((part) => part.failed))

/**
 * A call to everybody counts even for a reader without a username; one's own messages never do.
 */
function isMentioned({ msg, mine, myUsername }: MessageRowProps): boolean {
  if (mine) return false
  if (msg.meta.mention_all) return true
  const text = captionOf(msg)
  return Boolean(myUsername && text.includes("@") && new RegExp(`(?:^|\\W)@${myUsername}(?!\\w)`, "i").test(text))
}

/** One message with all that surrounds it. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  // A row told nothing about its neighbours counts as a run of its own, both first and last.
  const { msg, mine, actions, isGroup, isChannel, first = true, last = true, selecting, selected } = props
  const alone = standsAlone(props)
  // Leaving early is allowed because no hook is called below; one added later has to go above this
  // line.
  if (alone) return alone
  // In a channel even the writer's own post is drawn as a post, not as an own message.
  const own = mine && !isChannel
  // Ends up in `data-from`. Undefined leaves the attribute out, as in a channel or where the
  // bubble already shows the sender's name.
  const from = own ? "Вы" : isChannel || props.showSender ? undefined : msg.sender.display_name
  const part = mine ? failedPartOf(msg) : undefined
  // A post has no marks once it is published.
  const failed = part && (own || !hasServerId(part)) ? part : undefined
  const row = cls(
    css.row,
    own && css.own,
    isChannel && css.post,
    isGroup && !mine && css.withFace,
    first && css.first,
    last && css.last,
    props.highlighted && css.highlighted,
    msg.pending && css.pending,
    selecting && css.selecting,
  )
  const look = lookOf(msg)
  const bubble = cls(
    css.bubble,
    look && css[look],
    Boolean(failed) && css.failed,
    props.picked && css.picked,
    props.textPick && css.textPick,
    isMentioned(props) && css.mentioned,
  )
  // While selecting, a click anywhere in the row picks the message, unless the server doesn't know
  // it yet. The gestures belong to the bubble alone; the failure bar stands beside it, so pressing
  // its buttons starts none of them.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only while messages are being selected
    // biome-ignore lint/a11y/useKeyWithClickEvents: only while messages are being selected
    <div
      id={`msg-${msg.id}`}
      className={row}
      // The list reads out what is new; nobody needs to hear their own words and each of their ticks.
      aria-live={own ? "off" : undefined}
      onClick={selecting ? () => hasServerId(msg) && actions.onSelect?.(msg) : undefined}
    >
      {selecting && (
        <span
          className={cls(css.mark, selected && css.selected)}
          role="img"
          aria-label={selected ? "Выбрано" : "Не выбрано"}
        >
          {selected && <Icon name="check" size={14} />}
        </span>
      )}
      {isGroup && !mine && props.showAvatar && <Avatar user={msg.sender} size={32} className={css.face} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: what the gestures do is in the message menu too */}
      <div
        className={bubble}
        data-from={from}
        tabIndex={-1}
        onPointerDown={(event) => onBubblePress(event, props)}
        onContextMenu={(event) => onBubbleMenu(event, props)}
        onDoubleClick={(event) => onBubbleDoubleClick(event, props)}
      >
        <Bubble {...props} />
      </div>
      {failed && <FailedBar part={failed} msg={msg} actions={actions} />}
    </div>
  )
})

/**
 * The order of the elements is the order on screen. Handlers that `actions` lacks are either
 * passed on as undefined or called with `?.`, so a screen may leave them out.
 */
function Bubble(props: MessageRowProps) {
  const { msg, mine, actions, isChannel, isAdmin, topicTag, translation } = props
  const { meta, payload, reactions, replyTo } = msg
  const isLocked = payload.t === "locked"
  // A locked message shows no price chip even if `meta` has the access data.
  const access = isChannel && !isLocked ? meta.access : undefined
  // Made once and placed in exactly one of two spots, as `below` decides.
  const line = <MetaLine {...props} />
  // Below these the time has a line of its own, else it shares the last one of the text.
  const hasButtons = Boolean(meta.buttons?.length || meta.link_button?.url)
  // A plain text gives false, and the time goes into `BubbleContent` as its `end`. A single
  // reaction makes it true: `end` becomes null and the time moves to the foot, next to the
  // reactions. A new part under the text has to be added here, or the time will stand above it.
  const below = Boolean(translation || hasButtons || meta.paid || access || isLocked || reactions.length)
  return (
    <>
      {topicTag && (
        <div className={css.topic} style={{ "--topic": topicTag.color } as CSSProperties}>
          # {topicTag.title}
        </div>
      )}
      {props.showSender && !mine && (
        <div className={css.sender} style={{ "--hue": nameHue(msg.sender.display_name) } as CSSProperties}>
          {msg.sender.display_name}
          <PremiumStar user={msg.sender} size={12} />
        </div>
      )}
      {meta.forward?.from && (
        <div className={css.forward}>
          <Icon name="forward" size={13} />
          Переслано от {meta.forward.from}
        </div>
      )}
      {replyTo && <Quote quote={replyTo} onPress={actions.onQuoteClick} />}
      {payload.t === "text" && payload.story && <StoryQuote story={payload.story} mine={mine} />}
      <BubbleContent {...props} end={below ? null : line} />
      {translation && <Translation translation={translation} onHide={() => actions.onHideTranslation?.(msg)} />}
      {meta.buttons && (
        <BotButtons
          buttons={meta.buttons}
          onPress={actions.onBotButton && ((button) => actions.onBotButton?.(button, msg))}
        />
      )}
      {meta.link_button?.url && <LinkButton msg={msg} button={meta.link_button} />}
      {(meta.paid || access) && <PostChips paid={meta.paid} access={access} isAdmin={isAdmin} />}
      {below && (
        <div className={css.foot}>
          <ReactionsRow reactions={reactions} onReact={(emoji, at) => actions.onReact?.(msg, emoji, at)} />
          {line}
        </div>
      )}
      {actions.onComments && hasServerId(msg) && !props.selecting && (
        <CommentsButton count={msg.comments} onPress={() => actions.onComments?.(msg)} />
      )}
    </>
  )
}
