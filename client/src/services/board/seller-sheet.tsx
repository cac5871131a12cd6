/*
 * Opens a sheet about one seller, found either by id or by username, with their figures, listings
 * and reviews. `SellerSheet` mounts the loading part only while open, `OpenSeller` fetches the
 * page, and `Window` draws it once it has arrived, so `Window` never has to deal with missing
 * data. Writing to the seller creates a direct chat, hands it to the parent and closes the sheet.
 */
import type { BoardListing, BoardSeller, SellerPage } from "@contract/board.ts"
import type { Chat } from "@contract/chat.ts"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar, Sheet, Waiting } from "@/core/ui/kit.ts"
import { Figures } from "@/wallet/shared/figures.tsx"
import css from "./board.module.css"
import { Reviews, SellerBadge } from "./board-bits.tsx"
import listingCss from "./listing.module.css"
import { ListingCard } from "./listing-card.tsx"

interface Props {
  open: boolean
  onClose: () => void
  /**
   * Only the id is needed, as everything shown comes from the loaded page.
   */
  seller?: Pick<BoardSeller, "id">
  /** In place of the seller, where only a link is known. */
  username?: string
  onOpenListing: (listing: BoardListing) => void
  /**
   * Without it there is no button to write to the seller.
   */
  onOpenChat?: (chat: Chat) => void
}

/** A seller, or their shop, with all that they sell. */
export function SellerSheet({ open, ...rest }: Props) {
  // The key remounts the content when another seller is shown, so no state of the previous one is
  // carried over. Closing unmounts it, and the next opening starts afresh.
  return open ? <OpenSeller key={rest.username ?? rest.seller?.id} {...rest} /> : null
}

function OpenSeller({ onClose, seller, username, onOpenListing, onOpenChat }: Omit<Props, "open">) {
  // The username wins when both are given. It is encoded so that a slash or a question mark in it
  // can't change the path: "a/b" becomes `shop/a%2Fb`, while a seller with id 5 gives `sellers/5`.
  const path = username ? `shop/${encodeURIComponent(username)}` : `sellers/${seller?.id}`
  const { data, error, reload } = useLoad((signal) => api<SellerPage>(`/api/board/${path}`, { signal }), [path])
  // The title prefers the shop's name, then the seller's, and a general word stands there until
  // the page has loaded.
  const shop = data?.seller.shop
  return (
    <Sheet open tall title={shop ? `🏪 ${shop.title}` : (data?.seller.display_name ?? "Продавец")} onClose={onClose}>
      {data ? (
        <Window page={data} onClose={onClose} onOpenListing={onOpenListing} onOpenChat={onOpenChat} />
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
    </Sheet>
  )
}

type WindowProps = Pick<Props, "onClose" | "onOpenListing" | "onOpenChat"> & { page: SellerPage }

function Window({ page: { seller, listings, reviews }, onClose, onOpenListing, onOpenChat }: WindowProps) {
  const app = useAppStore()
  // Nobody is offered a chat with themselves.
  const isMe = useApp(({ user }) => user.id === seller.id)
  const [write, busy] = useAction(async () => {
    // The chat must exist before anything else happens: if creating it fails, the sheet stays open
    // and the button can be pressed again.
    const chat = await app.getState().createDirect(seller)
    onOpenChat?.(chat)
    onClose()
  })
  const { reputation, shop } = seller
  // Counts that are missing are shown as 0, so a seller without a `reputation` still gets all
  // three figures.
  const figures = [
    { label: "продаж", value: seller.sold ?? 0 },
    { label: "сделок", value: reputation?.deals_done ?? 0 },
    { label: "споров проиграно", value: reputation?.disputes_lost ?? 0 },
  ]
  return (
    <div className={css.page}>
      <header className={listingCss.seller}>
        <Avatar user={seller} size={56} />
        <span>
          <b>{seller.display_name}</b>
          <small>
            @{seller.username} · на площадке с {formatDate(seller.member_since)}
          </small>
        </span>
      </header>
      <SellerBadge s={seller} />
      {shop?.about && <p className={listingCss.words}>{shop.about}</p>}
      <Figures of={figures} />
      {onOpenChat && !isMe && (
        <button type="button" className="btn primary block" disabled={busy} onClick={() => void write()}>
          Написать продавцу
        </button>
      )}
      <section>
        <h4 className="section-h">Объявления ({listings.length})</h4>
        <div className={css.grid}>
          {listings.map((listing) => (
            <ListingCard key={listing.id} l={listing} onOpen={onOpenListing} />
          ))}
        </div>
      </section>
      <Reviews reviews={reviews} title={`Отзывы (${reviews.length})`} />
    </div>
  )
}
