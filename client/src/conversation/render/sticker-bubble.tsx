/*
 * Draws a sticker by its id, and makes it a button that raises an event for its pack if the id
 * belongs to somebody's own sticker.
 */
import { raise } from "@/core/base/window-events.ts"
import { SmallPicture } from "@/core/ui/kit.ts"
import { stickerImageUrl, stickerLabel, userStickerId } from "../stickers/sticker-text.ts"
import css from "./sticker-bubble.module.css"

/** One of somebody's pack opens that pack. */
export function StickerBubble({ id }: { id: string }) {
  const number = userStickerId(id)
  const picture = <SmallPicture className={css.sticker} src={stickerImageUrl(id)} alt={stickerLabel(id)} />
  // Compared with null, so a number of 0 would still get its button.
  if (number === null) return picture
  return (
    <button type="button" onClick={() => raise("vm:sticker-pack", { sticker: number })}>
      {picture}
    </button>
  )
}
