/*
 * Assembles the board: tabs for the feed, the person's own listings, purchases, sales and, for the
 * team, the review queue, with sheets for listings, sellers and the editor above them. Three loads
 * feed it: the board's general data, the person's own data and the queue. They go down as props,
 * and the children report changes through one callback that starts the reloads. Sheets form a
 * stack: each opening adds an entry and each close removes its own, so a seller opened from a
 * listing lies above it.
 */
import type { BoardListing, BoardMe, BoardReviewQueue, BoardSeller } from "@contract/board.ts"
import type { Chat } from "@contract/chat.ts"
import { Activity, useRef, useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Empty, Segments, Waiting } from "@/core/ui/kit.ts"
import css from "./board.module.css"
import { fetchMeta } from "./board-bits.tsx"
import { BoardFeed } from "./board-feed.tsx"
import { BoardModeration } from "./board-moderation.tsx"
import { BoardOrders } from "./board-orders.tsx"
import { BoardListingEditor } from "./listing-editor.tsx"
import { ListingSheet } from "./listing-sheet.tsx"
import { MyListingCard } from "./my-listing-card.tsx"
import { SellerSheet } from "./seller-sheet.tsx"
import { ShopEditor } from "./shop-editor.tsx"

type Tab = "feed" | "mine" | "buys" | "sales" | "mod"

/**
 * What a sheet needs, told apart by the sheet field. A seller comes as a loaded object when opened
 * from a listing, or by username alone from initialShop. An editor without a listing starts a new
 * one.
 */
type Opened =
  | { sheet: "listing"; id: number }
  | { sheet: "seller"; seller?: BoardSeller; username?: string }
  | { sheet: "editor"; listing?: BoardListing }

interface Props {
  onOpenChat: (chat: Chat) => void
  /**
   * Like initialShop and initialTab, it only sets the starting state. Another value in a later
   * render opens nothing until the component is mounted anew.
   */
  initialListing?: number
  /** Username. */
  initialShop?: string
  initialTab?: Tab
  /** The person belongs to the team, which decides on listings. */
  moderation?: boolean
}

const REVIEW = ["board:listing"]

/** The board of digital goods: what others sell, and all that the person buys and sells here. */
export function BoardRoot({ onOpenChat, initialListing, initialShop, initialTab = "feed", moderation }: Props) {
  const meta = useLoad(fetchMeta, [])
  const mine = useLoad((signal) => api<BoardMe>("/api/board/me", { signal }), [], {
    on: ["vlm:updated", "escrow:updated", "board:listing"],
  })
  // The hook is called for everyone, as hooks can't be conditional. Without moderation the loader
  // gives null and sends no request. The flag is a dependency, because the result hangs on it.
  const queue = useLoad(
    async (signal) => (moderation ? await api<BoardReviewQueue>("/api/board/admin/review", { signal }) : null),
    [moderation],
    { on: REVIEW },
  )
  const me = mine.data
  // Purchases and sales share one component, so it gets the tab as its key: a switch mounts it
  // afresh, and a deal opened among the purchases doesn't stay open among the sales.
  const [tab, setTab] = useState(initialTab)
  // Counts up and is never set back, so each opening has a React key of its own. The same listing
  // opened twice makes two sheets, and closing one leaves the other. A ref is enough, as the
  // number itself isn't drawn.
  const nextKey = useRef(0)
  // Gives an entry its key at the moment of opening. When a shop and a listing are both asked for
  // at the start, the shop's entry is made first and the listing lies above it.
  const asOpened = (next: Opened) => ({ ...next, key: nextKey.current++ })
  /** The open windows, each above the one before it. */
  const [opened, setOpened] = useState(() => [
    ...(initialShop ? [asOpened({ sheet: "seller", username: initialShop })] : []),
    ...(initialListing ? [asOpened({ sheet: "listing", id: initialListing })] : []),
  ])

  const open = (next: Opened) => setOpened((old) => [...old, asOpened(next)])
  const openListing = ({ id }: { id: number }) => open({ sheet: "listing", id })
  // The reloads start together and none is waited for. The queue is left alone without moderation,
  // where its loader would just give null again.
  const changed = () => {
    void mine.reload()
    void meta.reload()
    if (moderation) void queue.reload()
  }
  // The tail of a tab's label: three listings give " · 3", while an empty list and one that hasn't
  // loaded both give nothing.
  const count = (list: unknown[] | undefined) => (list?.length ? ` · ${list.length}` : "")
  const tabs: { key: Tab; label: string }[] = [
    { key: "feed", label: "Лента" },
    { key: "mine", label: `Мои${count(me?.listings)}` },
    { key: "buys", label: `Покупки${count(me?.purchases)}` },
    { key: "sales", label: `Продажи${count(me?.sales)}` },
  ]
  // Depends on the loaded queue rather than on the moderation flag, so the tab appears with the
  // first answer. If the page starts on "mod", the space below the tabs is blank until then.
  if (queue.data)
    tabs.push({ key: "mod", label: `🛡${queue.data.listings.length ? ` ${queue.data.listings.length}` : ""}` })
  // Shared by the tabs built from the person's own data. A retry repeats that load alone.
  const waiting = <Waiting error={mine.error} onRetry={mine.reload} />

  return (
    <div className={css.root}>
      <Segments label="Раздел Доски" choices={tabs} value={tab} onChange={setTab} />
      {/* Kept: coming back, the person finds their filters. */}
      <Activity mode={tab === "feed" ? "visible" : "hidden"}>
        <BoardFeed meta={meta} onOpen={openListing} onCreate={() => open({ sheet: "editor" })} />
      </Activity>
      {tab === "mine" && (
        <div className={css.page}>
          {me?.seller.banned_until && (
            <p className="error">
              <b>Размещение закрыто</b> до {formatDate(me.seller.banned_until)} — {meta.data?.strikes_to_ban ?? 3}{" "}
              нарушения правил Доски.
            </p>
          )}
          <button type="button" className="btn primary block" onClick={() => open({ sheet: "editor" })}>
            Новое объявление
          </button>
          {me && <ShopEditor seller={me.seller} fees={meta.data?.fees} onChanged={changed} />}
          {!me && waiting}
          {me?.listings.length === 0 && (
            <Empty
              icon="list"
              title="Объявлений нет"
              text="Продавайте софт, аккаунты, серверы и хостинг — оплата всегда через гаранта."
            />
          )}
          {me?.listings.map((listing) => (
            <MyListingCard
              key={listing.id}
              l={listing}
              fees={meta.data?.fees}
              onEdit={() => open({ sheet: "editor", listing })}
              onOpen={openListing}
              onChanged={changed}
            />
          ))}
          {me && me.strikes > 0 && (
            <p className="hint">
              Нарушений: {me.strikes} из {meta.data?.strikes_to_ban ?? 3}
            </p>
          )}
        </div>
      )}
      {(tab === "buys" || tab === "sales") &&
        (me ? (
          <BoardOrders
            key={tab}
            items={tab === "buys" ? me.purchases : me.sales}
            side={tab === "buys" ? "buyer" : "seller"}
            onChanged={changed}
            onOpenListing={(id) => openListing({ id })}
          />
        ) : (
          waiting
        ))}
      {tab === "mod" && queue.data && (
        <BoardModeration
          items={queue.data.listings}
          banned={queue.data.banned}
          onChanged={changed}
          onOpen={(id) => openListing({ id })}
        />
      )}

      {opened.map(({ key, ...shown }) => {
        // Removes by key and not by position, so a lower sheet can close while another lies above
        // it. A second call finds no such key and removes nothing.
        const onClose = () => setOpened((old) => old.filter((other) => other.key !== key))
        if (shown.sheet === "listing") {
          return (
            <ListingSheet
              key={key}
              open
              id={shown.id}
              onClose={onClose}
              onSeller={(seller) => open({ sheet: "seller", seller })}
              onChanged={changed}
            />
          )
        }
        if (shown.sheet === "editor") {
          return (
            <BoardListingEditor key={key} meta={meta} listing={shown.listing} onClose={onClose} onSaved={changed} />
          )
        }
        // Both other kinds have returned by now, which lets TypeScript narrow shown to the
        // seller's variant. Either of the two fields may be undefined.
        const { seller, username } = shown
        return (
          <SellerSheet
            key={key}
            open
            seller={seller}
            username={username}
            onClose={onClose}
            onOpenChat={onOpenChat}
            onOpenListing={openListing}
          />
        )
      })}
    </div>
  )
}
