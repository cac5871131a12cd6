import { type ReactNode, useState } from "react"
import { formatDuration } from "@/core/base/format.ts"
import { cls } from "@/core/ui/cls.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import { isFileGone } from "@/core/vault/media-vault.ts"
import type { MediaPayload } from "../../shared/message.ts"
import css from "./media-tile.module.css"

interface RetryProps {
  icon: IconName
  title: string
  /** What was seen of it stays below the words. */
  payload?: MediaPayload
  /** Why it failed. */
  err: string
  onRetry: () => void
}

export function MediaRetryTile({ icon, title, payload, err, onRetry }: RetryProps) {
  const isGone = isFileGone(err)
  return (
    <button type="button" className={cls(css.failure, payload?.thumb && css.faded)} disabled={isGone} onClick={onRetry}>
      <Thumb thumb={payload?.thumb} />
      <Icon name={isGone ? icon : "refresh"} size={24} />
      <b>{title}</b>
      <span>{isGone ? err : `${err} · нажмите, чтобы повторить`}</span>
    </button>
  )
}

/** What is seen of a picture before it is there. */
export const Thumb = ({ thumb }: { thumb?: string }) =>
  thumb ? <img className={css.thumb} src={thumb} alt="" draggable={false} /> : null

interface PictureProps {
  url: string
  payload: MediaPayload
  alt?: string
  className?: string
  onError?: () => void
}

/** Lies over its thumb, which would shine through where the picture is transparent. */
export function Picture({ url, payload, alt = "", className, onError }: PictureProps) {
  const [drawn, setDrawn] = useState<string | null>(null)
  const hidesThumb = drawn === url && payload.thumb
  return (
    <img
      className={cls(className, hidesThumb && css.paper)}
      src={url}
      alt={alt}
      decoding="async"
      draggable={false}
      // White before that would be a flash.
      onLoad={({ currentTarget }) => {
        currentTarget.decode().then(
          () => setDrawn(url),
          () => {},
        )
      }}
      onError={onError}
    />
  )
}

/** In the middle of a picture: a mark to press, or a sign that something is on its way. */
export const Middle = ({ children }: { children: ReactNode }) => <span className={css.middle}>{children}</span>

export const PlayMark = ({ busy = false }: { busy?: boolean }) => (
  <Middle>{busy ? <Spinner size={26} /> : <Icon name="play" size={26} className={css.play} />}</Middle>
)

export const Duration = ({ ms }: { ms?: number }) =>
  ms ? <span className={css.duration}>{formatDuration(Math.round(ms / 1000))}</span> : null
