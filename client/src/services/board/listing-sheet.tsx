/*
 * Loads one listing by its id and shows it with its seller, its reviews and, where it can be
 * bought, the block for buying. `ListingSheet` decides whether anything is mounted, `OpenListing`
 * owns the loaded page and the deal opened above it, and `Listing` draws the page. A purchase
 * travels back up through `onBought`, which opens the deal and loads the listing again.
 */
import type { BoardListing, BoardSeller, ListingPage } from "@contract/board.ts"
import { useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Sheet, Waiting } from "@/core/ui/kit.ts"
import { fmtCoin, fmtVlm } from "@/wallet/shared/money.ts"
import { handleOf } from "../deals/deal-bits.tsx"
import { DealView } from "../deals/deal-view.tsx"
import css from "./board.module.css"
import { AttrTable, Reviews, SellerBadge } from "./board-bits.tsx"
import { kindLabel } from "./board-texts.ts"
import { BuyBlock } from "./buy-block.tsx"
import listingCss from "./listing.module.css"
import { ListingPhoto } from "./listing-photo.tsx"
import { useQuote } from "./use-quote.ts"

interface Props {
  id: number
  open: boolean
  onClose: () => void
  onSeller?: (seller: BoardSeller) => void
  /** Something was bought, or done with an earlier purchase. */
  onChanged?: () => void
}

/** One listing: what it is, who sells it, and its price with the way to buy it. */
export function ListingSheet({ open, ...rest }: Props) {
  // While closed nothing is mounted, so nothing is loaded. The key gives each listing a fresh
  // start: without it a deal opened from one listing would stay open over the next.
  return open ? <OpenListing key={rest.id} {...rest} /> : null
}

function OpenListing({ id, onClose, onSeller, onChanged }: Omit<Props, "open">) {
  const { data, error, reload } = useLoad((signal) => api<ListingPage>(`/api/board/listings/${id}`, { signal }), [id], {
    on: ["board:listing"],
  })
  /** Id of the deal that is open above the listing. */
  const [deal, setDeal] = useState<number | null>(null)
  return (
    <Sheet open tall title={data?.listing.title ?? "Объявление"} onClose={onClose}>
      {data ? (
        <Listing
          page={data}
          reload={reload}
          onSeller={onSeller}
          onBought={(dealId) => {
            // The deal is shown at once, without waiting for the reload that brings the listing's
            // new state.
            setDeal(dealId)
            onChanged?.()
            void reload()
          }}
        />
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
      <DealView id={deal} onClose={() => setDeal(null)} onChanged={onChanged} />
    </Sheet>
  )
}

interface ListingProps {
  page: ListingPage
  reload: () => Promise<void>
  onSeller?: (seller: BoardSeller) => void
  onBought: (dealId: number) => void
}

function Listing({ page: { listing, reviews }, reload, onSeller, onBought }: ListingProps) {
  // Either price can be null. Without `price_vlm` the sheet says that the rate is unavailable;
  // without `price_rub` the line in roubles is left out. A price fixed in roubles is shown beside
  // the converted one.
  const { id, seller, kind, photos, price_vlm, price_rub, fixed, fixed_price, description } = listing
  // The seller sees the same page, but without the block for buying.
  const isOwn = useApp(({ user }) => user.id === seller.id)
  const quote = useQuote(listing, isOwn)
  // `||` and not `??`, so 0 falls back to 24 as well, as does a quote that has not been loaded.
  // The hint below then names 24 hours.
  const hours = quote.data?.dispute_hours || 24
  // A sold-out listing still gets the block, while other states, such as a draft or a paused one,
  // do not.
  const canBuy = !isOwn && (listing.status === "active" || listing.status === "sold_out")
  return (
    <div className={css.page}>
      {photos.length > 0 && <Gallery key={id} photos={photos} />}
      <p className={css.path}>
        {listing.parent_title} → {listing.category_title}
      </p>
      <div className={listingCss.offer}>
        <span>
          <b>{price_vlm === null ? "Курс недоступен" : fmtCoin(price_vlm)}</b>
          {price_rub !== null && (
            <small>
              ≈ {fmtVlm(price_rub)} ₽{fixed === "RUB" && ` · цена фиксирована в ₽ (${fmtVlm(fixed_price)} ₽)`}
            </small>
          )}
        </span>
        <span>
          {kindLabel(kind)}
          <small>{termOf(listing)}</small>
        </span>
      </div>
      <button type="button" className={listingCss.sellerRow} disabled={!onSeller} onClick={() => onSeller?.(seller)}>
        <Avatar user={seller} size={40} />
        <span>
          <b>{seller.display_name}</b>
          <small>{handleOf(seller)}</small>
          <SellerBadge s={seller} />
        </span>
      </button>
      {Object.keys(listing.attrs).length > 0 && (
        <section>
          <h4 className="section-h">Характеристики</h4>
          <AttrTable listing={listing} />
        </section>
      )}
      {description && (
        <section>
          <h4 className="section-h">Описание</h4>
          <p className={listingCss.words}>{description}</p>
        </section>
      )}
      <p className="hint">
        🛡 Через гаранта Vellomirk: деньги у продавца только после вашего подтверждения
        {kind === "instant" && ` (или автоматически через ${hours} ч, если нет спора)`}. Просмотров: {listing.views},
        продаж: {listing.sales}.
      </p>
      {canBuy && <BuyBlock listing={listing} quote={quote} reload={reload} onBought={onBought} />}
      <Reviews reviews={reviews} title="Отзывы о продавце" />
    </div>
  )
}

/**
 * The small line under the kind. A service goes by stages and has no single term, a manual listing
 * names its hours, and an instant one its units: a stock of 3 gives "3 в наличии", a missing one
 * 0.
 */
function termOf({ kind, delivery_hours = 24, stock }: BoardListing): string {
  if (kind === "service") return "поэтапно"
  return kind === "manual" ? `выдача до ${delivery_hours} ч` : `${stock ?? 0} в наличии`
}

/**
 * Shows one photo at a time with a button for each. A single photo gets no buttons.
 */
function Gallery({ photos }: { photos: string[] }) {
  // The position outlives a reload that brings fewer photos. If the third was shown and two are
  // left, `photos[2]` is undefined and the first one is shown instead.
  const [at, setAt] = useState(0)
  return (
    <div className={listingCss.gallery}>
      <ListingPhoto path={photos[at] ?? photos[0]} />
      {photos.length > 1 && (
        <fieldset aria-label="Фото">
          {photos.map((photo, index) => (
            <button
              key={photo}
              type="button"
              aria-label={`Фото ${index + 1}`}
              aria-pressed={index === at}
              onClick={() => setAt(index)}
            />
          ))}
        </fieldset>
      )}
    </div>
  )
}
