import type { P2POverview } from "@contract/p2p.ts"
import { useEffect, useState } from "react"
import { countText } from "@/core/base/format.ts"
import { listen } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Icon } from "@/core/ui/kit.ts"
import { countP2pUnread } from "@/exchange/shared/p2p-marks.ts"
import css from "./chat-row.module.css"
import { EntryRow } from "./entry-row.tsx"
import { hasP2pListing, p2pListingLine } from "./p2p-listing.ts"

/** The user's offer on the exchange, pinned above the chats while there is one. */
export function P2pRow({ onClick }: { onClick: () => void }) {
  const { data: overview, reload } = useLoad((signal) => api<P2POverview>("/api/p2p", { signal }), [], {
    on: ["p2p:order", "p2p:message"],
  })
  const [, countAgain] = useState(0)
  useEffect(() => {
    const stops = [
      listen("vm:p2p-listing", () => void reload()),
      listen("vm:p2p-seen", () => countAgain((count) => count + 1)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [reload])

  if (!overview || !hasP2pListing(overview)) return null
  const unseen = countP2pUnread(overview)
  return (
    <EntryRow
      mark="P2P"
      title="Объявление P2P"
      sub={p2pListingLine(overview)}
      right={
        unseen > 0 ? (
          <span className="badge">{countText(unseen)}</span>
        ) : (
          <Icon name="pin" size={15} className={css.mark} />
        )
      }
      onClick={onClick}
    />
  )
}
