import type { AdReply, ServedAd } from "@contract/ads.ts"
import { useEffect, useEffectEvent, useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { api } from "@/core/net/api.ts"
import { whenScreenFree } from "@/core/ui/kit.ts"
import { openPromoLink } from "../shared/promo-link.ts"
import { PopupAdCard } from "./popup-ad-card.tsx"
import { reportAd } from "./use-served-ad.ts"

const DAY_KEY = "vm_popup_day"
const FIRST_MS = 45_000
const LOOK_MS = 1500
const AGAIN_MS = 4000
const SEEN_MS = 600

const today = () => new Date().toISOString().slice(0, 10)
const isTyping = () => {
  const field = document.activeElement as HTMLElement | null
  return Boolean(field?.matches("input, textarea, select") || field?.isContentEditable)
}

const screenFree = (signal: AbortSignal) =>
  new Promise<void>((resolve) => signal.addEventListener("abort", whenScreenFree(resolve, LOOK_MS), { once: true }))

/** Nothing is open, the app isn't locked, and the person is at a point where a window may interrupt. */
async function untilUndisturbed(isResting: () => boolean, signal: AbortSignal) {
  for (;;) {
    await screenFree(signal)
    signal.throwIfAborted()
    if (isResting() && !isTyping()) return
    await sleep(AGAIN_MS, signal)
  }
}

interface Props {
  /** No window may appear now. */
  blocked: boolean
  /** Not inside an open conversation on a narrow screen. */
  resting: boolean
  /** The build for the stores' reviewers. */
  review?: boolean
}

/** Shows an advertisement in a window, at most once a day. */
export function PopupAdScheduler({ blocked, resting, review = false }: Props) {
  const [ad, setAd] = useState<ServedAd | null>(null)
  const isResting = useEffectEvent(() => resting)

  useEffect(() => {
    if (blocked) return
    const run = new AbortController()
    const { signal } = run
    const offer = async () => {
      if (readKey(DAY_KEY) === today()) return
      await sleep(FIRST_MS, signal)
      await untilUndisturbed(isResting, signal)
      // Another tab may have been quicker.
      if (readKey(DAY_KEY) === today()) return
      writeKey(DAY_KEY, today())
      const { ad } = await api<AdReply>("/api/ads/popup", { signal })
      if (!ad) return
      // The answer takes its time: whoever has begun to type since is not interrupted.
      await untilUndisturbed(isResting, signal)
      setAd(ad)
    }
    offer().catch(() => {})
    return () => {
      run.abort()
      setAd(null)
    }
  }, [blocked])

  const report = (kind: "view" | "click") => {
    if (ad && !review) reportAd("/api/ads/slot/event", { campaign_id: ad.id, place: "popup", kind })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each advertisement
  useEffect(() => {
    if (!ad) return
    const timer = setTimeout(report, SEEN_MS, "view")
    return () => clearTimeout(timer)
  }, [ad])

  if (!ad) return null
  const go = () => {
    report("click")
    setAd(null)
    if (review && ad.url.startsWith("https://")) window.open(ad.url, "_system")
    else openPromoLink(ad.url)
  }
  return <PopupAdCard ad={ad} onGo={go} onClose={() => setAd(null)} />
}
