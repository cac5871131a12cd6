import type { ReactNode } from "react"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { Icon } from "@/core/ui/kit.ts"
import { captionOf } from "../shared/copy-text.ts"
import { isSticker, isViewOnce, previewText } from "../shared/preview-text.ts"
import { BotText, RichText } from "../shared/rich-text.tsx"
import css from "./bubble-content.module.css"
import type { MessageRowProps } from "./message-row.tsx"

interface ContentProps extends MessageRowProps {
  /** Follows the last line of the text. */
  end: ReactNode
}

/** What a message is there for. */
export function BubbleContent(props: ContentProps) {
  const { msg, end } = props
  const { payload, meta } = msg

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
  if ((payload.t === "text" && !isSticker(payload.text)) || payload.t === "other") {
    return (
      <div className={css.text}>
        {written}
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
function cardOf({ msg: { payload } }: ContentProps): ReactNode {
  if (REVIEW_MODE && (payload.t === "vlm" || payload.t === "giveaway")) return null
  return undefined
}
