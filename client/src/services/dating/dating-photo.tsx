/*
 * Shows one dating photo by its id, with the reader's name repeated over it unless it is blurred
 * or the mark is switched off. A URL that is already known is used at once; otherwise the fetched
 * one is awaited.
 */
import { useLoad } from "@/core/hooks/use-load.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import css from "./photo.module.css"
import { fetchDatingPhoto, knownDatingPhoto } from "./photos.ts"

interface Props {
  id: string
  blur?: boolean
  /** The reader's own name lies over it: whoever passes it on is known. */
  watermark?: boolean
  alt?: string
}

const MARKS = Array.from({ length: 12 }, (_, index) => index)

export function DatingPhoto({ id, blur = false, watermark = true, alt = "" }: Props) {
  const username = useApp(({ user }) => user.username)
  // The id travels with the URL so that an answer can be told from one for an earlier photo.
  const { data, error, loading } = useLoad(async () => ({ id, url: await fetchDatingPhoto(id) }), [id])
  // When `id` goes from A to B, `data` may still hold A: the comparison gives undefined rather
  // than A's picture under B.
  const url = knownDatingPhoto(id) ?? (data?.id === id ? data.url : undefined)
  // The text waits for the end of loading, so an old error isn't shown during a new try.
  if (!url) return <span className={css.empty}>{error && !loading && "фото недоступно"}</span>
  return (
    <span className={css.photo}>
      <img
        className={cls(blur && css.blurred)}
        src={url}
        alt={alt}
        draggable={false}
        onContextMenu={(event) => event.preventDefault()}
      />
      {watermark && username && !blur && (
        <span className={css.marks} aria-hidden="true">
          {MARKS.map((mark) => (
            <span key={mark}>@{username}</span>
          ))}
        </span>
      )}
    </span>
  )
}
