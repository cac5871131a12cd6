/*
 * Changes the seller's listing through one shared request function and offers two controls built
 * on it: the online switch and the button that takes the listing down. Each control waits for the
 * service's answer and passes the returned listing to its parent, which holds the state. The
 * window event raised by changeListing tells other views to load the listing again.
 */
import type { ListingReply, P2PListing, P2POrder } from "@contract/p2p.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useGone } from "@/core/hooks/use-gone.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, Toggle, useToast } from "@/core/ui/kit.ts"
import { isActiveOrder } from "./order-texts.ts"

/** Whoever shows the listing loads it again, also after a failure: it may have been changed although no answer came. */
export async function changeListing(path: string, body?: object, idemKey?: string): Promise<P2PListing> {
  try {
    return (await api<ListingReply>(`/api/p2p/listing${path}`, { method: "POST", body, idemKey })).listing
  } finally {
    // Runs once the request has settled and before the caller gets the result, so the event
    // precedes onSaved. A failure still reaches the caller as a rejection.
    raise("vm:p2p-listing")
  }
}

interface SwitchProps {
  listing: P2PListing
  onSaved: (listing: P2PListing) => void
}

export function OnlineSwitch({ listing, onSaved }: SwitchProps) {
  const [turn, busy] = useAction(async (online: boolean) => {
    onSaved(await changeListing("/online", { online }))
  })
  // The position follows the listing, not the press: it moves when the parent passes down the
  // saved listing, and after a failure it stays where it was.
  return (
    <Toggle
      label="На линии"
      checked={listing.online}
      disabled={busy || listing.status !== "active" || !listing.listed}
      onChange={(online) => void turn(online)}
    />
  )
}

interface CloseProps {
  /** The person's sales. */
  orders: P2POrder[]
  disabled?: boolean
  onClosed: (listing: P2PListing) => void
}

/** Takes the listing down, once nothing of it is in a deal. */
export function CloseListing({ orders, disabled, onClosed }: CloseProps) {
  const toast = useToast()
  const gone = useGone()
  // One active deal is enough to replace the button with a disabled one that names the count.
  const active = orders.filter(isActiveOrder).length
  const [close, busy] = useAction(async () => {
    const question = {
      title: "Снять объявление?",
      text: "Остаток замороженных монет сразу вернётся на баланс.",
      confirmLabel: "Снять",
      danger: true,
      until: gone(),
    }
    // Declining ends here, before any request, so the listing and the draft in the editor stay
    // untouched.
    if (!(await askConfirm(question))) return
    const listing = await changeListing("/close")
    toast("Объявление снято, остаток на балансе", "success")
    onClosed(listing)
  })
  return active > 0 ? (
    <button type="button" className="btn outline block" disabled>
      Снять нельзя — сделок или споров: {active}
    </button>
  ) : (
    <button type="button" className="btn danger block" disabled={disabled || busy} onClick={() => void close()}>
      Снять объявление
    </button>
  )
}
