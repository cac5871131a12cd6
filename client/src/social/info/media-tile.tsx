import { useEffect, useEffectEvent, useReducer, useRef, useState } from "react"
import { useMessageMedia } from "@/conversation/shared/use-message-media.ts"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { VIDEO_TOO_LARGE } from "@/core/media/videos.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { isFileGone } from "@/core/vault/media-vault.ts"
import type { KeptMedia } from "./found-media.ts"
import css from "./media-gallery.module.css"

const NEAR_PX = 300

interface Props {
  message: KeptMedia
  chatKey: ChatKey | null
  /** The file is on this device. */
  onResolved: (id: number) => void
  onOpen: (message: KeptMedia) => void
}

/** Photos are opened near the window only, and videos when somebody wants them: a long chat has thousands. */
export function MediaTile({ message, chatKey, onResolved, onOpen }: Props) {
  const { id, payload } = message
  const isVideo = payload.t === "video"
  const frame = useRef<HTMLButtonElement>(null)
  const isNear = useNearby(frame, NEAR_PX, ".media-list")
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  const [isWanted, setWanted] = useState(false)
  /** The tile was pressed: the picture opens as soon as it is there. */
  const [isWaiting, setWaiting] = useState(false)
  const isEnabled = isWanted || (isNear && !isVideo)
  // Who presses waits for it: it goes before what is only seen.
  const { url, err } = useMessageMedia(message, chatKey, attempt, isEnabled, isVideo ? undefined : frame)

  const tellResolved = useEffectEvent(onResolved)
  const open = useEffectEvent(() => onOpen(message))
  // The viewer offers to save it.
  const isThere = url !== null || err === VIDEO_TOO_LARGE
  useEffect(() => {
    if (!isThere) return
    tellResolved(id)
    if (!isWaiting) return
    setWaiting(false)
    open()
  }, [id, isThere, isWaiting])
  useEffect(() => {
    // Only a new failure: the one that is still there at the next press must not end its wait.
    if (err) setWaiting(false)
  }, [err])

  const press = () => {
    if (err) retry()
    setWanted(true)
    setWaiting(true)
  }
  return (
    <button
      ref={frame}
      type="button"
      className={css.tile}
      aria-label={isVideo ? "Видео" : "Фото"}
      title={err || undefined}
      disabled={isFileGone(err)}
      onClick={press}
    >
      {url && !isVideo ? (
        <img src={url} alt="" decoding="async" draggable={false} />
      ) : (
        payload.thumb && <img className={cls(!isVideo && css.blurred)} src={payload.thumb} alt="" draggable={false} />
      )}
      {err ? (
        <Icon name="warn" size={24} />
      ) : isWaiting || (!isVideo && !url && !payload.thumb) ? (
        <Spinner size={22} />
      ) : (
        isVideo && <Icon name="play" size={26} />
      )}
    </button>
  )
}
