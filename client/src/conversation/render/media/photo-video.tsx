/*
 * Draws the photos and videos of the message list, each in a frame that takes its shape from the
 * payload before the file has arrived. The hooks decide by the distance to the window when to
 * load, and a press hands the message to `onOpen`. A photo shows the picture itself, a video only
 * its thumbnail, play mark and length. A failure puts a retry tile into the same frame, except for
 * a photo that is too large, which becomes a file bubble.
 */
import type { CSSProperties } from "react"
import { TOO_LARGE } from "@/core/media/pictures.ts"
import { cls } from "@/core/ui/cls.ts"
import { Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaBox } from "../../shared/media-box.ts"
import type { MediaMessage, MediaPayload } from "../../shared/message.ts"
import { FileBubble } from "./file-bubble.tsx"
import { Duration, MediaRetryTile, Middle, Picture, PlayMark, Thumb } from "./media-tile.tsx"
import css from "./photo-video.module.css"
import { useDrawnMedia, useDrawnVideo } from "./use-drawn-media.ts"

interface MediaBubbleProps {
  msg: MediaMessage
  chatKey: ChatKey | null
  /**
   * Gets a list of just this message, at index 0. Without a handler a press does nothing.
   */
  onOpen?: (box: MediaBox) => void
}

/** Its place in the list before it is there. GIFs and the files of channels don't tell their size. */
const frameOf = ({ w, h }: MediaPayload): CSSProperties | undefined =>
  w && h && w > 0 && h > 0 ? ({ "--ratio": w / h } as CSSProperties) : undefined

export function PhotoBubble({ msg, chatKey, onOpen }: MediaBubbleProps) {
  const { payload, pending } = msg
  // Both returns below put `frame` on a div at the root, so React keeps the same element when a
  // photo turns into a file bubble, and the hook goes on watching the right one.
  const { frame, url, err, retry, onError } = useDrawnMedia(msg, chatKey)
  // 1600 by 900 gives a ratio of about 1.78. If a side is missing or zero there is no shape: the
  // picture gets the `whole` class, and a backdrop if it has neither a thumbnail nor the GIF type.
  const shape = frameOf(payload)
  // Has to come before the general error branch, which would offer a retry for it.
  if (err === TOO_LARGE) {
    return (
      <div ref={frame} className={css.huge}>
        <FileBubble msg={msg} chatKey={chatKey} />
      </div>
    )
  }
  // Moving pictures would be blurred anew in every frame.
  const hasBackdrop = !shape && !payload.thumb && payload.mime !== "image/gif"
  return (
    <div ref={frame} className={css.frame} style={shape}>
      {err ? (
        <MediaRetryTile icon="image" title="Фото недоступно" payload={payload} err={err} onRetry={retry} />
      ) : (
        <button
          type="button"
          aria-label="Фото"
          disabled={!url || pending}
          onClick={() => onOpen?.({ list: [msg], index: 0, chatKey })}
        >
          <Thumb thumb={payload.thumb} />
          {url && hasBackdrop && <img className={cls(css.picture, css.backdrop)} src={url} alt="" draggable={false} />}
          {url && (
            <Picture
              url={url}
              payload={payload}
              alt={payload.name}
              className={cls(css.picture, !shape && css.whole)}
              onError={onError}
            />
          )}
          {pending && (
            <Middle>
              <Spinner size={26} />
            </Middle>
          )}
        </button>
      )}
    </div>
  )
}

export function VideoBubble({ msg, chatKey, onOpen }: MediaBubbleProps) {
  const { payload, pending = false } = msg
  const { frame, isKept, thumb, err, retry } = useDrawnVideo(msg, chatKey)
  // A photo waits for its `url`, but this tile never plays the video, so knowing that the file is
  // kept is enough. Until then, and while the message is being sent, the button is disabled and
  // `onOpen` can't be reached.
  const busy = pending || !isKept
  return (
    <div ref={frame} className={css.frame} style={frameOf(payload)}>
      {err ? (
        <MediaRetryTile icon="video" title="Видео недоступно" payload={payload} err={err} onRetry={retry} />
      ) : (
        <button
          type="button"
          aria-label="Видео"
          disabled={busy}
          onClick={() => onOpen?.({ list: [msg], index: 0, chatKey })}
        >
          <Thumb thumb={thumb} />
          <PlayMark busy={busy} />
          <Duration ms={payload.duration_ms} />
        </button>
      )}
    </div>
  )
}
