/*
 * Small pieces from which the board's screens show a listing, its seller and its reviews. They
 * draw what they are given and keep nothing; `AttrTable` alone loads something, the categories, to
 * find labels for a listing's attributes. Values the texts don't know are shown raw instead of
 * being hidden.
 */
import type { BoardListing, BoardMeta, BoardReview, BoardSeller } from "@contract/board.ts"
import { formatWhen } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { fmtCoin, fmtVlm } from "@/wallet/shared/money.ts"
import { handleOf } from "../deals/deal-bits.tsx"
import css from "./board.module.css"
import { SELLER_LEVELS, STATUS } from "./board-texts.ts"

/**
 * Takes the signal as its only argument, so it can be handed to `useLoad` as it is.
 */
export const fetchMeta = (signal?: AbortSignal) => api<BoardMeta>("/api/board/categories", { signal })

export function Stars({ n }: { n?: number | null }) {
  // Rounds halves up: 4.4 fills four stars, 4.5 fills five, and no rating fills none. The result
  // must lie from 0 to 5, since `repeat` throws on a negative count. The label for screen readers
  // keeps the exact number.
  const filled = Math.floor((n ?? 0) + 0.5)
  return (
    <span className={css.stars} role="img" aria-label={`${n ?? 0} из 5`}>
      {"★".repeat(filled)}
      <i>{"★".repeat(5 - filled)}</i>
    </span>
  )
}

export function ListingChip({ status }: { status: BoardListing["status"] }) {
  // A status without an entry becomes its own label, with no colour.
  const [label, color] = STATUS[status] ?? [status]
  return <span className={cls("chip", color)}>{label}</span>
}

/**
 * Null in `price_vlm` means the price is fixed in roubles. Zero isn't null and is still shown in
 * coins.
 */
export const ListingPrice = ({ l: { price_vlm, fixed_price } }: { l: BoardListing }) => (
  <span>{price_vlm === null ? `${fmtVlm(fixed_price)} ₽` : fmtCoin(price_vlm)}</span>
)

/** What speaks for a seller. */
export function SellerBadge({ s, compact = false }: { s?: BoardSeller | null; compact?: boolean }) {
  if (!s) return null
  // The defaults stand in for undefined only. A rating of 0 still gets its chip, because the check
  // below is for null; the deals are left out when `compact` is set.
  const { rating, reviews = 0, level = "", badge, reputation, shop } = s
  return (
    <span className={css.badges}>
      {rating != null && (
        <span className="chip amber">
          <Stars n={rating} /> {rating} · {reviews}
        </span>
      )}
      {level && <span className="chip">{SELLER_LEVELS[level] ?? level}</span>}
      {badge === "kyc_full" && <span className="chip green">✓ KYC</span>}
      {badge === "age_verified" && <span className="chip green">✓ Возраст</span>}
      {!compact && reputation && (
        <span className="chip">
          {reputation.deals_done} сделок
          {reputation.disputes_lost !== 0 && ` · ${reputation.disputes_lost} споров проиграно`}
        </span>
      )}
      {shop && <span className="chip green">🏪 Магазин</span>}
    </span>
  )
}

/** What the seller tells of the goods. */
export function AttrTable({ listing: { category, attrs } }: { listing: BoardListing }) {
  const { data } = useLoad(fetchMeta, [])
  // Fields are looked for in second-level categories alone. Until the categories load, or if this
  // one isn't among them, each attribute is shown under its key.
  const children = data?.categories.flatMap((top) => top.children ?? [])
  const fields = children?.find(({ key }) => key === category)?.fields
  return (
    <Facts
      boxed
      of={Object.entries(attrs).map(([key, value]) => ({
        label: fields?.find((field) => field.key === key)?.label ?? key,
        value: typeof value === "boolean" ? (value ? "Да" : "Нет") : value,
      }))}
    />
  )
}

/**
 * With no reviews the heading goes too, so callers needn't check the list first.
 */
export function Reviews({ reviews, title }: { reviews: BoardReview[]; title: string }) {
  if (reviews.length === 0) return null
  return (
    <section>
      <h4 className="section-h">{title}</h4>
      <ul className={css.reviews}>
        {reviews.map(({ id, rating, text, buyer, created_at, listing_title }) => (
          <li key={id}>
            <span>
              <Stars n={rating} /> {handleOf(buyer)}
            </span>
            {text && <p>{text}</p>}
            <small>
              {formatWhen(created_at)} · {listing_title}
            </small>
          </li>
        ))}
      </ul>
    </section>
  )
}
