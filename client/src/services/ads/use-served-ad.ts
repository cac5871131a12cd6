import type { AdEvent, AdReply, ServedAd } from "@contract/ads.ts"
import { type RefObject, useEffect, useRef, useState } from "react"
import { api } from "@/core/net/api.ts"
import { openPromoLink } from "../shared/promo-link.ts"

/** Sent once and not repeated: the service decides what is paid for it. */
export const reportAd = (path: string, event: AdEvent) =>
  void api(path, { method: "POST", body: event }).catch(() => {})

const HALF = 0.5

/** Tells once when at least half of the element is seen. */
function watchSeen(element: Element, tell: () => void): () => void {
  if (typeof IntersectionObserver === "undefined") {
    tell()
    return () => {}
  }
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some((entry) => entry.isIntersecting && entry.intersectionRatio >= HALF)) return
      observer.disconnect()
      tell()
    },
    { threshold: HALF },
  )
  observer.observe(element)
  return () => observer.disconnect()
}

interface Served {
  ad: ServedAd | null
  /** The element that shows the advertisement. */
  box: RefObject<HTMLElement | null>
  /** Its button was pressed. `open`: returns true when it has opened that name itself. */
  go: (open?: (name: string) => boolean) => void
}

/** The advertisement for one place: asked for anew whenever the place changes, its view told once a visit. */
export function useServedAd(path: string, reportPath: string, place: Pick<AdEvent, "chat_id" | "place">): Served {
  const [served, setServed] = useState<{ path: string; ad: ServedAd | null | undefined } | null>(null)
  // An advertisement loaded for another place isn't shown even for a moment.
  const ad = (served?.path === path && served.ad) || null
  const box = useRef<HTMLElement>(null)
  const report = (kind: AdEvent["kind"]) => ad && reportAd(reportPath, { campaign_id: ad.id, ...place, kind })

  useEffect(() => {
    const visit = new AbortController()
    const show = (reply: AdReply) => visit.signal.aborted || setServed({ path, ad: reply.ad })
    api<AdReply>(path, { signal: visit.signal }).then(show, () => {})
    return () => {
      visit.abort()
      setServed(null)
    }
  }, [path])

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each advertisement
  useEffect(() => (ad && box.current ? watchSeen(box.current, () => report("view")) : undefined), [ad])

  const go: Served["go"] = (open) => {
    const url = ad?.url ?? ""
    report("click")
    if (url.startsWith("@") && open?.(url.slice(1))) return
    if (/^(@|https:)/i.test(url)) openPromoLink(url)
  }
  return { ad, box, go }
}
