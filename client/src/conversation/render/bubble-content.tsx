import type { ReactNode } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { Icon } from "@/core/ui/kit.ts"
import { captionOf } from "../shared/copy-text.ts"
import { hasServerId } from "../shared/message.ts"
import { isSticker, isViewOnce, previewText } from "../shared/preview-text.ts"
import { BotText, RichText } from "../shared/rich-text.tsx"
import css from "./bubble-content.module.css"
import { bubbles } from "./bubbles.ts"
import type { MessageRowProps } from "./message-row.tsx"

interface ContentProps extends MessageRowProps {
  /** Follows the last line of the text. */
  end: ReactNode
}

/** What a message is there for. */
export function BubbleContent(props: ContentProps) {
  const { msg, end, selecting } = props
  const { payload, meta } = msg
  const { StickerImage, LinkPreviewCard } = bubbles

  if (payload.t === "error") {
    return (
      <div className={css.closed}>
        <Icon name="lock" size={14} />
        {payload.text}
        {end}
      </div>
    )
  }
  if (payload.t === "text" && isSticker(payload.text) && StickerImage) {
    return (
      <>
        <StickerImage text={payload.text} selecting={selecting} />
        {end}
      </>
    )
  }
  const text = captionOf(msg)
  const written = meta.parse_mode ? <BotText text={text} parseMode={meta.parse_mode} /> : <RichText text={text} />
  if ((payload.t === "text" && !isSticker(payload.text)) || payload.t === "other") {
    const card = payload.t === "text" && payload.preview && LinkPreviewCard && (
      <LinkPreviewCard preview={payload.preview} text={payload.text} />
    )
    return (
      <div className={css.text}>
        {written}
        {card}
        {end}
      </div>
    )
  }

  const card = cardOf(props)
  if (card === undefined) {
    const parts = msg.albumItems?.length ?? 0
    return (
      <div className={css.plain}>
        {previewText(msg)}
        {parts > 1 && <span className="badge muted">{parts}</span>}
        {end}
      </div>
    )
  }
  const isMedia = payload.t === "image" || payload.t === "video"
  const hasCaption = isMedia && text && !isViewOnce(msg) && !("round" in payload && payload.round)
  return (
    <>
      {card}
      {hasCaption ? (
        <div className={css.text}>
          {written}
          {end}
        </div>
      ) : (
        end
      )}
    </>
  )
}

/** Nothing: this client has no card for it yet. */
function cardOf({ msg, mine, actions, myId, chatKey, isGroup, isChannel, isAdmin }: ContentProps): ReactNode {
  const { payload, albumItems = [] } = msg
  const media = { msg, chatKey }
  const { onOpenMedia } = actions
  if (payload.t === "locked") {
    const { LockedPostCard } = bubbles
    const { onUnlock, onSubscribe } = actions
    const count = Math.max(1, albumItems.length)
    return LockedPostCard && <LockedPostCard msg={msg} count={count} onUnlock={onUnlock} onSubscribe={onSubscribe} />
  }
  if (albumItems.length > 1) {
    const { AlbumGrid } = bubbles
    return AlbumGrid && <AlbumGrid items={albumItems} chatKey={chatKey} onOpenMedia={onOpenMedia} />
  }
  if (isViewOnce(msg)) {
    const { OneViewMedia } = bubbles
    return OneViewMedia && <OneViewMedia {...media} mine={mine} myId={myId} isGroup={isGroup} />
  }
  switch (payload.t) {
    case "image": {
      const { PhotoBubble } = bubbles
      return PhotoBubble && <PhotoBubble {...media} onOpen={onOpenMedia} />
    }
    case "video": {
      const { VideoBubble, RoundVideoBubble, TranscriptView } = bubbles
      if (!payload.round) return VideoBubble && <VideoBubble {...media} onOpen={onOpenMedia} />
      return (
        RoundVideoBubble && (
          <>
            <RoundVideoBubble {...media} />
            {TranscriptView && <TranscriptView id={msg.id} />}
          </>
        )
      )
    }
    case "file": {
      const { FileBubble } = bubbles
      return FileBubble && <FileBubble {...media} />
    }
    case "voice": {
      const { VoiceBubble } = bubbles
      return VoiceBubble && <VoiceBubble {...media} mine={mine} myId={myId} dot={hasServerId(msg) && !isChannel} />
    }
    case "vlm": {
      const { MoneyCard } = bubbles
      return REVIEW_MODE ? null : MoneyCard && <MoneyCard payload={payload} mine={mine} />
    }
    case "giveaway": {
      const { GiveawayCard } = bubbles
      return REVIEW_MODE ? null : GiveawayCard && <GiveawayCard payload={payload} mine={mine} myId={myId} />
    }
    case "poll": {
      const { PollBubble } = bubbles
      const { onVote, onClosePoll } = actions
      return PollBubble && <PollBubble msg={msg} mine={mine} isAdmin={isAdmin} onVote={onVote} onClose={onClosePoll} />
    }
    case "location": {
      const { LocationCard } = bubbles
      return LocationCard && <LocationCard payload={payload} />
    }
    case "live": {
      const { LiveLocationCard } = bubbles
      return LiveLocationCard && <LiveLocationCard {...media} mine={mine} />
    }
    case "contact": {
      const { ContactCard } = bubbles
      return ContactCard && <ContactCard payload={payload} />
    }
    default:
      return undefined
  }
}
