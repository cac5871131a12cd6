/*
 * Lays an album out in rows of tiles and hands the viewer its list on a press. albumRows tells how
 * many tiles go in a row; a tile gets its own photo or video and reports its key once that is
 * there. The grid notes the keys in a set changed in place, which causes no render, and reads it
 * at the moment of opening. Photo and video tiles use different hooks but share one view.
 */
import { type ReactNode, type RefObject, useEffect, useState } from "react"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { isFileGone } from "@/core/vault/media-vault.ts"
import type { MediaBox } from "../../shared/media-box.ts"
import { type MediaMessage, messageKey } from "../../shared/message.ts"
import css from "./album-grid.module.css"
import { albumRows } from "./album-rows.ts"
import { Picture, PlayMark, Thumb } from "./media-tile.tsx"
import { useDrawnMedia, useDrawnVideo } from "./use-drawn-media.ts"

interface GridProps {
  items: MediaMessage[]
  chatKey: ChatKey | null
  onOpenMedia?: (box: MediaBox) => void
}

export function AlbumGrid({ items, chatKey, onOpenMedia }: GridProps) {
  /** The parts that are there, by key: the viewer leaves the others out. */
  const [resolved] = useState(() => new Set<string>())
  const open = (msg: MediaMessage) => {
    // Filtering items keeps the album's order, whichever part was ready first. If B of A, B, C
    // isn't there, a press on C opens [A, C] at index 1.
    const list = items.filter((item) => resolved.has(messageKey(item)))
    // Should the pressed part not be in the list, indexOf gives -1 and the viewer starts at the
    // first one.
    onOpenMedia?.({ list, index: Math.max(0, list.indexOf(msg)), chatKey })
  }
  // Where the last row stopped, counted anew at each render. Rows of 2 and 3 cut the items at 0 to
  // 2 and 2 to 5, and the ends 2 and 5 serve as the rows' keys.
  let end = 0
  return (
    <div className={css.grid}>
      {albumRows(items.length).map((count) => {
        const row = items.slice(end, end + count)
        end += count
        return (
          <div key={end} className={css.row}>
            {row.map((msg) => (
              <AlbumTile
                key={messageKey(msg)}
                msg={msg}
                chatKey={chatKey}
                onResolved={(key) => resolved.add(key)}
                onOpen={open}
              />
            ))}
          </div>
        )
      })}
    </div>
  )
}

interface TileProps {
  msg: MediaMessage
  chatKey: ChatKey | null
  onResolved: (key: string) => void
  onOpen: (msg: MediaMessage) => void
}

/**
 * Two components rather than a condition inside one, since hooks must run in the same order at
 * each render.
 */
function AlbumTile(props: TileProps) {
  return props.msg.payload.t === "video" ? <VideoTile {...props} /> : <PhotoTile {...props} />
}

function VideoTile(props: TileProps) {
  // isKept is taken out because Tile knows it as isThere; the rest goes on as it is.
  const { isKept, ...media } = useDrawnVideo(props.msg, props.chatKey)
  return <Tile {...props} {...media} isThere={isKept} />
}

function PhotoTile(props: TileProps) {
  const { msg, chatKey } = props
  // The address and its error handler belong to the picture, the rest to the tile. A null url
  // means the photo isn't there.
  const { url, onError, ...media } = useDrawnMedia(msg, chatKey)
  return (
    <Tile {...props} {...media} thumb={msg.payload.thumb} isThere={url !== null}>
      {/* The button has a name. Of a picture that can't be opened the browser would write this one across the tile. */}
      {url && <Picture url={url} payload={msg.payload} onError={onError} />}
    </Tile>
  )
}

interface TileViewProps extends TileProps {
  frame: RefObject<HTMLDivElement | null>
  isThere: boolean
  thumb?: string
  /**
   * Empty while nothing has failed. Any text here also becomes the button's tooltip.
   */
  err: string
  retry: () => void
  children?: ReactNode
}

/**
 * An error turns the button into a retry, disabled if isFileGone says that the file is gone.
 * Without an error it stays disabled until the part is there, then opens the viewer. The large
 * spinner shows only when there is no thumb to look at, and a pending message gets a small one in
 * the corner without blocking the press.
 */
function Tile({ msg, frame, isThere, thumb, err, retry, onResolved, onOpen, children }: TileViewProps) {
  const { payload, pending } = msg
  const isVideo = payload.t === "video"
  const key = messageKey(msg)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the grid only notes it
  useEffect(() => {
    // Runs again if the message's key changes, so the set learns the new key too. onResolved is a
    // new function at each render of the grid and is left out of the list, or the effect would run
    // every time.
    if (isThere) onResolved(key)
  }, [isThere, key])
  return (
    <div ref={frame} className={css.tile} data-part={msg.id}>
      <button
        type="button"
        aria-label={isVideo ? "Видео" : "Фото"}
        title={err || undefined}
        disabled={err ? isFileGone(err) : !isThere}
        onClick={() => (err ? retry() : onOpen(msg))}
      >
        <Thumb thumb={thumb} />
        {children}
        {err ? (
          <span className={css.mark}>
            <Icon name="warn" size={24} />
          </span>
        ) : isThere ? (
          isVideo && <PlayMark />
        ) : (
          !thumb && (
            <span className={css.mark}>
              <Spinner size={22} />
            </span>
          )
        )}
        {pending && (
          <span className={css.corner}>
            <Spinner size={14} />
          </span>
        )}
      </button>
    </div>
  )
}
