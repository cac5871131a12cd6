/*
 * Draws one listing as a single button that hands the whole listing back to its owner when
 * pressed. It keeps no state and loads nothing itself: price, stock, seller and status come from
 * the listing, and parts without a value are left out or shown as a dash.
 */
import type { BoardListing } from "@contract/board.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar } from "@/core/ui/kit.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { ListingChip } from "./board-bits.tsx"
import { kindLabel } from "./board-texts.ts"
import feedCss from "./feed.module.css"
import { ListingPhoto } from "./listing-photo.tsx"

/**
 * Looked up by the key of the parent category, not of the listing's own one.
 */
const SIGNS: Record<string, string> = { software: "💾", accounts: "👤", hosting: "🖥" }

/**
 * A gift with an emoji shows that emoji. A gift without one yields an empty string, so it falls
 * through to the sign of its parent and, when the parent has none, to the box.
 */
const signOf = ({ category, parent, attrs }: BoardListing) =>
  (category === "gift" && String(attrs.emoji ?? "")) || (SIGNS[parent] ?? "📦")

interface Props {
  l: BoardListing
  onOpen: (listing: BoardListing) => void
}

/** A listing in the feed and in its seller's window. */
export function ListingCard({ l, onOpen }: Props) {
  // `stock` is null when it is not counted; 0 is a real count and is shown.
  const { title, photos, pinned, highlighted, price_vlm, price_rub, stock, seller, status } = l
  return (
    <button
      type="button"
      className={cls(feedCss.listing, highlighted && feedCss.highlighted, pinned && feedCss.pinned)}
      onClick={() => onOpen(l)}
    >
      <ListingPhoto path={photos[0]} sign={signOf(l)} />
      <b>
        {pinned && <span title="Закреплено">📌 </span>}
        {title}
      </b>
      <small>
        {l.category_title} · {kindLabel(l.kind).replace(" ", "\u00a0")}
        {stock !== null && (
          <>
            {" "}
            · <span className={feedCss.unbroken}>{stock} шт.</span>
          </>
        )}
      </small>
      <span className={feedCss.price}>
        <b>
          {price_vlm === null ? "—" : fmtVlm(price_vlm)}{" "}
          {price_vlm !== null && <span className={feedCss.unbroken}>{COIN}</span>}
        </b>
        {price_rub !== null && <small> ≈ {fmtVlm(price_rub)} ₽</small>}
      </span>
      <span className={feedCss.by}>
        <Avatar user={seller} size={16} />
        <span>{seller.display_name}</span>
        {seller.rating != null && <span className={feedCss.rating}>★ {seller.rating}</span>}
        {status !== "active" && <ListingChip status={status} />}
      </span>
    </button>
  )
}
