/*
 * Draws a round video message in one of two modes, told apart by `isHeard`: a muted preview in a
 * loop, or one play with sound that a press starts. Changing the mode sets both the state and the
 * video element itself, and the end of the play turns both back. While it is heard, time updates
 * fill the ring, and the media hook keeps the file even out of sight.
 */
import { useRef, useState } from "react"
import { formatDuration } from "@/core/base/format.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import type { MediaMessage } from "../../shared/message.ts"
import { ProgressRing } from "./progress-ring.tsx"
import css from "./round-video.module.css"
import { useDrawnMedia } from "./use-drawn-media.ts"
import { playedShare } from "./voice-player.ts"

/** Moves silently by itself; a press plays it from the start, with its sound. */
export function RoundVideoBubble({ msg, chatKey }: { msg: MediaMessage; chatKey: ChatKey | null }) {
  const video = useRef<HTMLVideoElement>(null)
  const [isHeard, setHeard] = useState(false)
  const [played, setPlayed] = useState(0)
  const { frame, url, err, retry } = useDrawnMedia(msg, chatKey, isHeard)
  const { duration_ms: ms } = msg.payload

  const press = () => {
    // The one button has three tasks: after an error it loads again, during the heard play it
    // pauses or resumes, and otherwise it starts that play.
    if (err) return retry()
    const media = video.current
    // While the spinner stands here there is no video element yet, and the press is dropped.
    if (!media) return
    if (isHeard) return void (media.paused ? media.play().catch(() => {}) : media.pause())
    setHeard(true)
    // React would set these only after the press, and browsers let a page make a sound only within it.
    media.loop = false
    media.muted = false
    // The preview may be anywhere in its loop by now.
    media.currentTime = 0
    media.play().catch(() => {})
  }
  // Runs at the end of the heard play only, since a looping video fires no `ended` event. Calling
  // `play` on a video that has ended starts it from the beginning again.
  const backToPreview = () => {
    const media = video.current!
    setHeard(false)
    setPlayed(0)
    media.muted = true
    media.loop = true
    media.play().catch(() => {})
  }

  return (
    <div ref={frame} className={cls(css.round, isHeard && css.heard)}>
      <button type="button" aria-label="Видеосообщение" onClick={press}>
        {err ? (
          <span className={css.failure}>
            <Icon name="warn" size={30} />
            {err}
          </span>
        ) : url ? (
          <video
            ref={video}
            src={url}
            muted={!isHeard}
            loop={!isHeard}
            playsInline
            disablePictureInPicture
            onLoadedMetadata={({ currentTarget }) => void currentTarget.play().catch(() => {})}
            onEnded={backToPreview}
            onTimeUpdate={({ currentTarget }) => {
              // The preview fires this event as well. Its position is kept out of `played`, which
              // has to be 0 when the ring appears.
              if (isHeard) setPlayed(playedShare(currentTarget, msg.payload))
            }}
          />
        ) : (
          <Spinner size={30} />
        )}
      </button>
      {isHeard ? (
        <ProgressRing done={played} />
      ) : (
        url && (
          <span className={css.badge}>
            <Icon name="volumeOff" size={13} />
            {ms ? formatDuration(Math.round(ms / 1000)) : null}
          </span>
        )
      )}
    </div>
  )
}
