/*
 * Draws the pictures of a call and the text that takes their place while there is nothing to see.
 * `useReady` remembers which stream has shown a frame, and its events are spread onto Picture,
 * whose video element reports back through them. The caller turns that answer into Picture's
 * `waiting` and NoPicture's `ready`.
 */
import { useState } from "react"
import { TRANSPARENT_POSTER } from "@/core/media/poster.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar } from "@/core/ui/kit.ts"
import type { CallState } from "../one/call-state.ts"
import css from "./call.module.css"
import { markVideoReady } from "./video.ts"

/** Whether a video has shown a frame of this stream. */
export function useReady(stream: MediaStream | null) {
  // Holds the stream and not a flag: when another stream comes, the comparison fails at once and
  // `ready` is false without any reset.
  const [shown, setShown] = useState<MediaStream | null>(null)
  return { ready: stream !== null && shown === stream, events: markVideoReady(() => setShown(stream)) }
}

interface PictureProps extends ReturnType<typeof markVideoReady> {
  element: React.RefObject<HTMLVideoElement | null>
  large: boolean
  shown: boolean
  waiting: boolean
  mirrored?: boolean
  onClick?: (event: React.MouseEvent) => void
}

export function Picture({ element, large, shown, waiting, mirrored, onClick, ...events }: PictureProps) {
  const [wide, setWide] = useState(false)
  return (
    <video
      ref={element}
      className={cls(
        large ? "remote" : "local",
        css.picture,
        large ? css.large : css.small,
        waiting && css.waiting,
        mirrored && css.mirrored,
        wide && css.wide,
      )}
      hidden={!shown}
      poster={TRANSPARENT_POSTER}
      onClick={onClick}
      {...events}
      onResize={(event) => {
        // This handler comes after the spread and so replaces the `onResize` in `events`; it has
        // to pass the event on, or readiness would miss it.
        const { videoWidth, videoHeight } = event.currentTarget
        // 1280 by 720 is wide; 720 by 1280 and a square are not. It is measured again on each
        // resize, as a phone may be turned during the call.
        setWide(videoWidth > videoHeight)
        events.onResize(event)
      }}
      muted
      autoPlay
      playsInline
    />
  )
}

interface NoPictureProps {
  call: CallState
  localIsLarge: boolean
  isOff: boolean
  ready: boolean
}

export function NoPicture({ call, localIsLarge, isOff, ready }: NoPictureProps) {
  // A camera that is off still needs the text, even if the stream showed a frame earlier.
  if (ready && !isOff) return null
  // Off comes first; otherwise the text depends on whose picture is large. With the own one large
  // and no frame yet, it says that the camera is being turned on.
  const text = isOff ? "Камера выключена" : localIsLarge ? "Включаем камеру…" : "Подключаем видео…"
  return (
    <div className={css.noPicture}>
      {!localIsLarge && <Avatar user={call.peer} size={150} />}
      <span>{text}</span>
    </div>
  )
}
