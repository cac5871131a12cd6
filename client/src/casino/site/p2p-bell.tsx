/*
 * Shows a bell with the P2P notices that arrive while the page is open. One subscription feeds
 * everything: a notice that passes the filter raises a toast, sounds a beep, joins the list and
 * adds to the unread count. Opening the popup clears the count but keeps the list, and nothing is
 * stored beyond the component's state.
 */
import { useEffect, useState } from "react"
import { openSound } from "@/core/media/tone.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, useToast } from "@/core/ui/kit.ts"
import { isDealShown } from "@/exchange/shared/shown-deals.ts"
import { newsCount } from "../catalog/news-count.tsx"
import css from "./header.module.css"
import { Popup } from "./popup.tsx"

/**
 * Only the list is cut to this length; the unread count goes on past it.
 */
const KEPT = 30
const BEEP_MS = 170

interface Notice {
  id: number
  text: string
  order_id: number | null
  /** A dispute to decide: only the messenger has a screen for it. */
  isCase?: boolean
}

/** A short, quiet tone. */
function playBeep(): void {
  // The sound may be missing, hence the optional calls: the notice then arrives silently.
  const sound = openSound([880])
  sound?.setLevel(0.06, 0.005)
  setTimeout(() => sound?.close(), BEEP_MS)
}

/** What the exchange has told since the page was opened. */
export function P2PBell({ onOpenDeal }: { onOpenDeal: (orderId: number) => void }) {
  const on = useApp((app) => app.on)
  const toast = useToast()
  const [notices, setNotices] = useState<Notice[]>([])
  const [unread, setUnread] = useState(0)

  // React takes what `on` returns as the cleanup, so the subscription ends on unmount.
  useEffect(
    () =>
      on("p2p:notice", (notice) => {
        // A notice about a deal already on screen is dropped entirely, without a toast or a count.
        if (!notice?.text || notice.quiet || isDealShown(notice.order_id)) return
        const { text, order_id = null, case: isCase } = notice
        toast(text)
        playBeep()
        // The random fraction keeps keys apart for notices that arrive within one millisecond. The
        // newest goes first, so the cut drops the oldest.
        setNotices((old) => [{ id: Date.now() + Math.random(), text, order_id, isCase }, ...old].slice(0, KEPT))
        setUnread((count) => count + 1)
      }),
    [on, toast],
  )

  return (
    <Popup
      label="Уведомления"
      className={css.bell}
      onOpen={() => setUnread(0)}
      face={
        <>
          <Icon name="bell" size={20} />
          {newsCount(unread)}
        </>
      }
    >
      <div className={css.notices}>
        <h3>Уведомления</h3>
        {notices.length === 0 && <p>Пока пусто</p>}
        {notices.map(({ id, text, order_id, isCase }) => (
          <button
            key={id}
            type="button"
            onClick={() => order_id && (isCase ? location.assign(`/?p2pcase=${order_id}`) : onOpenDeal(order_id))}
          >
            {text}
          </button>
        ))}
      </div>
    </Popup>
  )
}
