/*
 * Draws an advertisement card for the place it is given, and nothing at all while the hook has no
 * ad.
 */
import type { CSSProperties, RefObject } from "react"
import css from "./served.module.css"
import { useServedAd } from "./use-served-ad.ts"

/** A card for a named place of the app. */
export function AdSlot({ place, style }: { place: string; style?: CSSProperties }) {
  // Encoded because it goes into a query: "a&b" becomes "a%26b" instead of starting a second
  // parameter.
  const path = `/api/ads/slot?place=${encodeURIComponent(place)}`
  const { ad, box, go } = useServedAd(path, "/api/ads/slot/event", { place })
  if (!ad) return null
  return (
    <div ref={box as RefObject<HTMLDivElement>} className={`card ${css.slot}`} style={style}>
      <div>
        <span className="chip">Реклама</span> <b>{ad.title}</b>
      </div>
      <p>{ad.text}</p>
      {ad.url && (
        <button type="button" className="btn ghost sm" onClick={() => go()}>
          {ad.button || "Подробнее"}
        </button>
      )}
    </div>
  )
}
