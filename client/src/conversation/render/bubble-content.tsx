/*
 * Chooses what stands inside a message's bubble and where its end, such as the time, goes. Closed
 * messages and plain texts are finished early; the rest get a card picked by payload, with a
 * caption below where there is one. How the bubble is framed is worked out separately from the
 * card, by the same small tests for albums, stickers and round videos, so the two have to agree on
 * the order of those tests.
 */
import type { ReactNode } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon } from "@/core/ui/kit.ts"
import { captionOf } from "../shared/copy-text.ts"
import { type ChatMessage, hasServerId, type MediaKind } from "../shared/message.ts"
import { isMediaMessage } from "../shared/payload.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import { BotText, RichText } from "../shared/rich-text.tsx"
import { parseStickerText } from "../stickers/sticker-text.ts"
import css from "./bubble-content.module.css"
import { ContactCard } from "./cards/contact-card.tsx"
import { GiveawayCard } from "./cards/giveaway-card.tsx"
import { LinkPreviewCard } from "./cards/link-preview-card.tsx"
import { LiveLocationCard } from "./cards/live-location-card.tsx"
import { LocationCard } from "./cards/location-card.tsx"
import { LockedPostCard } from "./cards/locked-post-card.tsx"
import { CheckedMoneyCard } from "./cards/money-card.tsx"
import { PollBubble } from "./cards/poll-bubble.tsx"
import { AlbumGrid } from "./media/album-grid.tsx"
import { FileBubble } from "./media/file-bubble.tsx"
import { OneViewMedia } from "./media/one-view.tsx"
import { PhotoBubble, VideoBubble } from "./media/photo-video.tsx"
import { RoundVideoBubble } from "./media/round-video.tsx"
import { TranscriptView } from "./media/transcript-view.tsx"
import { VoiceBubble } from "./media/voice-bubble.tsx"
import type { MessageRowProps } from "./row-props.ts"
import { StickerBubble } from "./sticker-bubble.tsx"

interface ContentProps extends MessageRowProps {
  /** Follows the last line of the text. */
  end: ReactNode
}

/** What a message is there for. */
export function BubbleContent(props: ContentProps) {
  const { msg, end } = props
  const { payload, meta } = msg

  // This has to come first: such a payload carries just a reason to show, and none of the cards
  // below knows it.
  if (payload.t === "error") {
    return (
      <div className={css.closed}>
        <Icon name="lock" size={14} />
        {payload.text}
        {end}
      </div>
    )
  }
  const text = captionOf(msg)
  const written = meta.parse_mode ? <BotText text={text} parseMode={meta.parse_mode} /> : <RichText text={text} />
  // A sticker travels as a text, so it is held back here and goes on to the cards. The kind
  // "other" has no card and is shown by its words.
  if ((payload.t === "text" && !stickerOf(msg)) || payload.t === "other") {
    return (
      <div className={css.text}>
        {written}
        {payload.t === "text" && payload.preview && <LinkPreviewCard preview={payload.preview} text={text} />}
        {end}
      </div>
    )
  }

  const look = lookOf(msg)
  // Other kinds, such as polls or view-once media, may have words too, but they are not repeated
  // below the card.
  const hasCaption = text && (look === "picture" || payload.t === "file")
  // A picture without a caption, a sticker or a round video has no line of text for the end to
  // follow, so it is laid over the content.
  const over = look && !hasCaption && end && <div className={css.over}>{end}</div>
  return (
    <>
      <div className={look && css[look]}>
        {cardOf(props)}
        {over}
      </div>
      {isRound(msg) && (
        <div className={css.said}>
          <TranscriptView id={msg.id} />
        </div>
      )}
      {hasCaption ? (
        <div className={cls(css.caption, look && css.narrow)}>
          {written}
          {end}
        </div>
      ) : (
        !look && !HOLDS_END.has(payload.t) && end
      )}
    </>
  )
}

/** The time has a place within these. */
const HOLDS_END = new Set<string>(["voice", "file"] satisfies MediaKind[])

/**
 * One item is no album and is drawn as a single message. A locked post keeps its own card even
 * when it stands for several items.
 */
const albumOf = ({ payload, albumItems = [] }: ChatMessage) =>
  payload.t !== "locked" && albumItems.length > 1 ? albumItems.filter(isMediaMessage) : null
const stickerOf = ({ payload }: ChatMessage) => (payload.t === "text" ? parseStickerText(payload.text) : null)
const isRound = ({ payload }: ChatMessage) => payload.t === "video" && payload.round === true

/** How the bubble is drawn around its content: to the edges of a picture, not at all, or as around a text. */
export function lookOf(msg: ChatMessage): "picture" | "bare" | undefined {
  // The album goes first, since its look holds for all its items whatever the first one is.
  // View-once media gets the frame of a text, and a round video has no bubble around it.
  const { t } = msg.payload
  if (albumOf(msg)) return "picture"
  if (stickerOf(msg)) return "bare"
  if ((t !== "image" && t !== "video") || isViewOnce(msg)) return undefined
  return isRound(msg) ? "bare" : "picture"
}

function cardOf(props: ContentProps): ReactNode {
  const { msg, chatKey, mine, myId, isGroup, isChannel, isAdmin, actions, end } = props
  if (isMediaMessage(msg)) {
    // Asked before the kind of the single payload, or an album would shrink to its first item.
    const album = albumOf(msg)
    if (album) return <AlbumGrid items={album} chatKey={chatKey} onOpenMedia={actions.onOpenMedia} />
    const { t } = msg.payload
    // The end is shown in one place: within the file bubble when there is no caption, otherwise
    // after the caption. The caller leaves it out for files without one, as this bubble has it
    // already.
    if (t === "file") return <FileBubble msg={msg} chatKey={chatKey} end={captionOf(msg) ? null : end} />
    if (t === "voice") {
      // Marks and transcription need an id the server knows, so a message still on its way has
      // none, and neither has a channel post.
      const dot = hasServerId(msg) && !isChannel
      return <VoiceBubble msg={msg} chatKey={chatKey} mine={mine} myId={myId} dot={dot} end={end} />
    }
    // This stands before the round and picture cases because view-once media would match those as
    // well and be drawn openly.
    if (isViewOnce(msg)) return <OneViewMedia msg={msg} chatKey={chatKey} mine={mine} myId={myId} isGroup={isGroup} />
    if (isRound(msg)) return <RoundVideoBubble msg={msg} chatKey={chatKey} />
    const Bubble = t === "image" ? PhotoBubble : VideoBubble
    return <Bubble msg={msg} chatKey={chatKey} onOpen={actions.onOpenMedia} />
  }
  // Stickers are no media message but a text payload, which the switch below doesn't handle.
  const sticker = stickerOf(msg)
  if (sticker) return <StickerBubble id={sticker} />
  const { payload } = msg
  switch (payload.t) {
    case "poll":
      return (
        <PollBubble
          msg={msg}
          payload={payload}
          mine={mine}
          isAdmin={isAdmin}
          onVote={actions.onVote}
          onClose={actions.onClosePoll}
        />
      )
    case "location":
      return <LocationCard payload={payload} />
    case "live":
      return <LiveLocationCard msg={msg} payload={payload} chatKey={chatKey} mine={mine} />
    case "contact":
      return <ContactCard payload={payload} />
    case "vlm":
      // With the flag set the card is left out, but the caller still draws the end, so the row
      // doesn't vanish.
      return REVIEW_MODE ? null : <CheckedMoneyCard msg={msg} payload={payload} mine={mine} />
    case "giveaway":
      return REVIEW_MODE ? null : <GiveawayCard payload={payload} mine={mine} myId={myId} />
    case "locked": {
      const { onUnlock, onSubscribe } = actions
      // A missing list and an empty one both count as a single post: undefined gives 1, 0 is
      // raised to 1, 5 stays 5.
      const count = Math.max(1, msg.albumItems?.length ?? 1)
      return (
        <LockedPostCard msg={msg} locked={payload.locked} count={count} onUnlock={onUnlock} onSubscribe={onSubscribe} />
      )
    }
    default:
      return null
  }
}
