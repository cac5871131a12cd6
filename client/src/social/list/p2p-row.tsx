import { useEffect } from "react"
import { countText } from "@/core/base/format.ts"
import { dropKeys, readKey, writeKey } from "@/core/base/storage.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { getAccountId } from "@/core/net/session.ts"
import { Icon } from "@/core/ui/kit.ts"
import { countP2pUnread, useSeenMap } from "@/exchange/shared/p2p-marks.ts"
import { useOverview } from "@/exchange/shared/use-overview.ts"
import css from "./chat-row.module.css"
import { EntryRow } from "./entry-row.tsx"
import { hasP2pListing, p2pListingLine } from "./p2p-listing.ts"

onAccountWipe(() => dropKeys(/^vm-p2p-row-/))

/** The user's offer on the exchange, pinned above the chats while there is one. */
export function P2pRow({ onClick }: { onClick: () => void }) {
  const { data: overview } = useOverview()
  useSeenMap()
  // It has its place before the answer is there: else all chats move down under the finger.
  const key = `vm-p2p-row-${getAccountId()}`
  const isShown = overview ? hasP2pListing(overview) : readKey(key) !== null
  useEffect(() => void writeKey(key, isShown ? "1" : null), [key, isShown])

  if (!isShown) return null
  const unseen = countP2pUnread(overview)
  return (
    <EntryRow
      mark="P2P"
      title="Объявление P2P"
      sub={overview ? p2pListingLine(overview) : ""}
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
