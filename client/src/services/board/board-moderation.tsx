/*
 * Draws the moderators' queue: a card for each waiting listing with buttons to publish it or take
 * it down, and below the cards the banned sellers, each with a button that lifts the ban. Listings
 * and bans come in as props and aren't kept here. A decision or an unban is posted to the admin
 * API and then reported through onChanged, so new lists have to come from the parent. The reason
 * text and the busy flag belong to a single card, so work on one leaves the others usable.
 */
import type { BoardListing, BoardReviewQueue } from "@contract/board.ts"
import { useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, Empty, Field, Row, useToast } from "@/core/ui/kit.ts"
import css from "./board.module.css"
import { ListingPrice } from "./board-bits.tsx"
import { kindLabel } from "./board-texts.ts"

interface Props {
  items: BoardListing[]
  /**
   * Left out, it counts as an empty list, and the section on bans isn't drawn.
   */
  banned?: BoardReviewQueue["banned"]
  onChanged: () => void
  onOpen: (id: number) => void
}

/**
 * The most characters of a description that a card shows. A text of 450 is cut to its first 200,
 * with no ellipsis.
 */
const SHOWN = 200

/** For the team: listings that wait for a decision, and sellers who may not publish. */
export function BoardModeration({ items, banned = [], onChanged, onOpen }: Props) {
  return (
    <div className={css.page}>
      {items.length === 0 ? (
        <Empty
          icon="shield"
          title="Очередь пуста"
          text="Новые и изменённые объявления ждут здесь решения модератора."
        />
      ) : (
        items.map((listing) => <Queued key={listing.id} listing={listing} onChanged={onChanged} onOpen={onOpen} />)
      )}
      {banned.length > 0 && (
        <section>
          <h4 className="section-h">Запрет на размещение</h4>
          <div className="list">
            {banned.map((seller) => (
              <Banned key={seller.id} seller={seller} onChanged={onChanged} />
            ))}
          </div>
        </section>
      )}
    </div>
  )
}

/**
 * The upper part of the card is one large button that opens the listing. The reason field and the
 * two decisions stand outside it, since HTML allows no controls within a button.
 */
function Queued({ listing, onChanged, onOpen }: { listing: BoardListing } & Omit<Props, "items" | "banned">) {
  const { id, title, parent_title, category_title, seller, kind, description, attrs, moderation_note } = listing
  const toast = useToast()
  const [reason, setReason] = useState("")
  // Both buttons run this action, true to publish and false to take down, and share its busy flag.
  // A failed call skips the toast, and its error goes on to useAction once onChanged has run.
  const [decide, busy] = useAction(async (allowed: boolean) => {
    // A reason of spaces alone trims to an empty string and becomes undefined, while "  spam " is
    // sent as "spam".
    const body = { allowed, reason: reason.trim() || undefined }
    try {
      await api(`/api/board/admin/listings/${id}/decide`, { method: "POST", body })
      toast(allowed ? "Опубликовано" : "Снято", "success")
    } finally {
      // After a refusal, too: another moderator may have been quicker.
      onChanged()
    }
  })
  return (
    <article className={css.entry}>
      <button type="button" className={css.queued} onClick={() => onOpen(id)}>
        <span className={css.entryHead}>
          <b>
            #{id} · {title}
          </b>
          <ListingPrice l={listing} />
        </span>
        <small>
          {parent_title} → {category_title} · @{seller.username} · {kindLabel(kind)}
        </small>
        {description && <span>{description.slice(0, SHOWN)}</span>}
        <code>{JSON.stringify(attrs)}</code>
        {moderation_note && <span className={css.note}>{moderation_note}</span>}
      </button>
      <Field label="Причина (для снятия)">
        <input
          className="input"
          maxLength={500}
          placeholder="Не соответствует категории…"
          value={reason}
          onChange={({ target }) => setReason(target.value)}
        />
      </Field>
      <div className={css.buttons}>
        <button type="button" className="btn primary sm" disabled={busy} onClick={() => void decide(true)}>
          Опубликовать
        </button>
        <button type="button" className="btn danger sm" disabled={busy} onClick={() => void decide(false)}>
          Снять
        </button>
      </div>
    </article>
  )
}

/**
 * The seller's type is taken from the queue's, so it follows the contract. NonNullable is needed
 * because banned is optional, and undefined has no element type to index.
 */
type BannedProps = Pick<Props, "onChanged"> & { seller: NonNullable<Props["banned"]>[number] }

function Banned({ seller: { id, username, banned_until }, onChanged }: BannedProps) {
  const toast = useToast()
  const [unban, busy] = useAction(async () => {
    const isSure = await askConfirm({
      title: "Снять запрет",
      text: `@${username} снова сможет размещать объявления, счётчик нарушений обнулится.`,
      confirmLabel: "Снять запрет",
    })
    // Nothing has been sent at this point, so a "no" ends the action without a trace.
    if (!isSure) return
    await api(`/api/board/admin/sellers/${id}/unban`, { method: "POST" })
    toast("Запрет снят — продавцу пришло уведомление", "success")
    // Unlike in a decision on a listing, this is reached after success alone: a failed call throws
    // before it, and the list stays as it was.
    onChanged()
  })
  return (
    <Row
      title={`@${username}`}
      sub={`до ${formatDate(banned_until)}`}
      right={
        <button type="button" className="btn sm" disabled={busy} onClick={() => void unban()}>
          Снять запрет
        </button>
      }
    />
  )
}
