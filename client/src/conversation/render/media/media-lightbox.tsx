import { type PointerEvent, useEffect, useReducer, useRef, useState } from "react"
import { isNative, runtimePlatform } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { findLength } from "@/core/media/find-length.ts"
import { saveFile } from "@/core/media/save-file.ts"
import { VIDEO_TOO_LARGE } from "@/core/media/videos.ts"
import { cls } from "@/core/ui/cls.ts"
import { trackDrag } from "@/core/ui/gestures.ts"
import { Icon, IconBtn, Layer, Modal, Spinner, useToast } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { ZoomImage } from "@/core/ui/zoom-image.tsx"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { messageFile } from "../../model/message-file.ts"
import type { MediaBox } from "../../shared/media-box.ts"
import { type MediaMessage, messageKey } from "../../shared/message.ts"
import { useMessageMedia } from "../../shared/use-message-media.ts"
import { FileBubble } from "./file-bubble.tsx"
import { MediaRetryTile } from "./media-tile.tsx"
import css from "./viewer.module.css"
import "@/core/base/one-sound.ts"

interface Props {
  box: MediaBox
  onChange: (box: MediaBox) => void
  onClose: () => void
}

const isIosShell = isNative && runtimePlatform === "ios"
const LEAF_PX = 50
const CLOSE_PX = 80
/** Where a video has its controls: a finger there moves its time. */
const CONTROLS_PX = 90

/** Photos and videos in the whole window. */
export function MediaLightbox({ box, onChange, onClose }: Props) {
  const { list, index, chatKey } = box
  const msg = list[index]!
  /** A finger then moves the picture. */
  const isZoomed = useRef(false)
  const toast = useToast()
  const [save, isSaving] = useAction(async () => {
    const place = await saveFile(await messageFile(msg, chatKey), msg.payload.name)
    if (place) toast(place, "success")
  })

  const leaf = (by: 1 | -1) => {
    if (list[index + by]) onChange({ ...box, index: index + by })
  }
  const current = useRef(leaf)
  current.current = leaf
  useEffect(() => {
    const onKey = ({ key }: KeyboardEvent) => {
      if (key === "ArrowLeft") current.current(-1)
      if (key === "ArrowRight") current.current(1)
    }
    window.addEventListener("keydown", onKey)
    return () => window.removeEventListener("keydown", onKey)
  }, [])

  const follow = (event: PointerEvent<HTMLElement>) => {
    if (event.pointerType === "mouse" || isZoomed.current) return
    const { target, clientY } = event
    if (target instanceof HTMLVideoElement && clientY > target.getBoundingClientRect().bottom - CONTROLS_PX) return
    // The picture follows the same finger, and must hear of its end.
    trackDrag(event, {
      axis: "x",
      ratio: 1,
      capture: false,
      onEnd: ({ dx }, how) => how === "up" && Math.abs(dx) > LEAF_PX && current.current(dx < 0 ? 1 : -1),
    })
    if (!isIosShell) return
    trackDrag(event, { axis: "y", capture: false, onEnd: ({ dy }, how) => how === "up" && dy > CLOSE_PX && onClose() })
  }

  return (
    <Layer>
      <Modal
        className={`lightbox ${css.viewer}`}
        onPointerDownCapture={follow}
        label={msg.payload.t === "video" ? "Видео" : "Фото"}
        level={LEVELS.viewer}
        onClose={onClose}
      >
        <div className={css.bar}>
          <span className={css.title}>{list.length > 1 && `${index + 1} из ${list.length}`}</span>
          <IconBtn name="download" title="Сохранить" disabled={isSaving} onClick={() => void save()} />
          <IconBtn name="close" title="Закрыть" wayBack onClick={onClose} />
        </div>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape */}
        <div
          className={css.media}
          onClick={({ target, currentTarget }) => target === currentTarget && !isZoomed.current && onClose()}
        >
          <Shown key={messageKey(msg)} msg={msg} chatKey={chatKey} onZoom={(zoomed) => (isZoomed.current = zoomed)} />
          {/* At the end they stay, unseen: else whoever leafs on quickly would close it. */}
          <button
            type="button"
            className={css.leaf}
            aria-label="Предыдущее"
            disabled={!list[index - 1]}
            onClick={() => leaf(-1)}
          >
            <Icon name="back" />
          </button>
          <button
            type="button"
            className={cls(css.leaf, css.next)}
            aria-label="Следующее"
            disabled={!list[index + 1]}
            onClick={() => leaf(1)}
          >
            <Icon name="back" />
          </button>
        </div>
      </Modal>
    </Layer>
  )
}

function Video({ url, onError }: { url: string; onError: () => void }) {
  const [isReady, setReady] = useState(false)
  const begin = async (video: HTMLVideoElement) => {
    await findLength(video)
    setReady(true)
    if (video.isConnected) video.play().catch(() => {})
  }
  return (
    // biome-ignore lint/a11y/useMediaCaption: people send what they have
    <video
      src={url}
      className={cls(!isReady && css.measured)}
      controls
      playsInline
      onLoadedMetadata={({ currentTarget }) => void begin(currentTarget)}
      onError={onError}
    />
  )
}

interface ShownProps {
  msg: MediaMessage
  chatKey: ChatKey | null
  onZoom: (isZoomed: boolean) => void
}

function Shown({ msg, chatKey, onZoom }: ShownProps) {
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  const { url, err, onError } = useMessageMedia(msg, chatKey, attempt)
  const isVideo = msg.payload.t === "video"
  if (err === VIDEO_TOO_LARGE) {
    return (
      <div className={css.huge}>
        {err}
        <FileBubble msg={msg} chatKey={chatKey} />
      </div>
    )
  }
  if (err) {
    return (
      <div>
        <MediaRetryTile
          icon={isVideo ? "video" : "image"}
          title={isVideo ? "Видео недоступно" : "Фото недоступно"}
          err={err}
          onRetry={retry}
        />
      </div>
    )
  }
  if (!url) return <Spinner size={34} />
  if (!isVideo) return <ZoomImage src={url} onZoom={onZoom} />
  return <Video url={url} onError={onError} />
}
