import type { ComponentProps } from "react"

/** Clients make small pictures of less than half as many. */
const MOST_PIXELS = 2048 * 2048

const pixelsOf = ({ naturalWidth, naturalHeight }: HTMLImageElement) => naturalWidth * naturalHeight

/** What is hidden isn't unpacked, and a file of some kilobytes can unpack to gigabytes. */
const HIDDEN = { visibility: "hidden" } as const

function showIfSmall(picture: HTMLImageElement | null): void {
  if (picture && pixelsOf(picture) > 0 && pixelsOf(picture) <= MOST_PIXELS) picture.style.visibility = ""
}

interface Props extends Omit<ComponentProps<"img">, "onLoad" | "style" | "onError"> {
  alt: string
  /** It can't be shown. */
  onError?: () => void
}

/** A small picture that somebody else has chosen. It is seen once its size is known. */
export function SmallPicture({ src, alt, onError, ...props }: Props) {
  return (
    <img
      {...props}
      // Another picture begins hidden as well.
      key={src}
      // One that the browser has already is there at once.
      ref={showIfSmall}
      src={src}
      alt={alt}
      style={HIDDEN}
      decoding="async"
      draggable={false}
      onLoad={({ currentTarget: picture }) => {
        showIfSmall(picture)
        if (pixelsOf(picture) > MOST_PIXELS) onError?.()
      }}
      onError={onError}
    />
  )
}
