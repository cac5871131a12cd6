/*
 * Shows one picture or video over the whole window, with its caption underneath. The caller owns
 * the object URL and decides what closing means: the close button and the modal both end in the
 * same `onClose`. The context menu and dragging are cancelled for everything inside the modal, and
 * the video player is asked to leave out its download, remote playback and speed controls.
 */
import { useNoScreenshots } from "@/core/hooks/use-no-screenshots.ts"
import { IconBtn, Layer, Modal } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { RichText } from "../../shared/rich-text.tsx"
import css from "./viewer.module.css"
import "@/core/base/one-sound.ts"

interface Props {
  /**
   * An object URL made by the caller, who also revokes it. Nothing here frees it, so it has to
   * stay valid for as long as the viewer is mounted.
   */
  url: string
  kind: "image" | "video"
  /**
   * An empty one draws no caption block.
   */
  caption: string
  onClose: () => void
}

/** The whole window, and no way to keep what it shows. */
export function OneViewViewer({ url, kind, caption, onClose }: Props) {
  useNoScreenshots()
  return (
    <Layer>
      <Modal
        className={`lightbox ${css.viewer}`}
        onContextMenu={(event) => event.preventDefault()}
        onDragStart={(event) => event.preventDefault()}
        label="Один просмотр"
        level={LEVELS.viewer}
        onClose={onClose}
      >
        <div className={css.bar}>
          <span className={css.title}>
            <span className={css.badge}>1</span>
            Один просмотр
          </span>
          <IconBtn name="close" title="Закрыть" wayBack onClick={onClose} />
        </div>
        <div className={css.media}>
          {kind === "video" ? (
            // biome-ignore lint/a11y/useMediaCaption: people send what they have
            <video
              src={url}
              autoPlay
              playsInline
              controls
              controlsList="nodownload noremoteplayback noplaybackrate"
              disablePictureInPicture
              disableRemotePlayback
            />
          ) : (
            <img src={url} alt="" draggable={false} />
          )}
        </div>
        {caption && (
          <div className={css.caption}>
            <RichText text={caption} />
          </div>
        )}
      </Modal>
    </Layer>
  )
}
