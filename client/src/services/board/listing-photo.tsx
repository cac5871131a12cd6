import { type ReactNode, useRef } from "react"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { SmallPicture } from "@/core/ui/kit.ts"
import css from "./board.module.css"

const NEAR_PX = 400

interface Props {
  path?: string
  /** Stands there without a picture. */
  sign?: ReactNode
}

/** A seller's picture, fetched when it is about to be seen. */
export function ListingPhoto({ path, sign }: Props) {
  const frame = useRef<HTMLSpanElement>(null)
  const isNear = useNearby(frame, NEAR_PX, ".sheet-body, .screen-body")
  const url = mediaUrl(path)
  return (
    <span ref={frame} className={css.photo}>
      {url ? isNear && <SmallPicture src={url} alt="" /> : sign}
    </span>
  )
}
