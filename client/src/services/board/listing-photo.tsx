import { type ReactNode, useRef } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { refuseHugePicture } from "@/core/media/pictures.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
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
  const { data } = useLoad(async () => {
    const url = isNear && mediaUrl(path)
    if (!url) return null
    await refuseHugePicture(url)
    return { path, url }
  }, [path, isNear])
  const shown = data?.path === path && data?.url
  return (
    <span ref={frame} className={css.photo}>
      {shown ? <img src={shown} alt="" draggable={false} decoding="async" /> : !path && sign}
    </span>
  )
}
