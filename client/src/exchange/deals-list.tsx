/*
 * Lists the person's P2P deals, sales and purchases merged, with an optional row for their own
 * listing on top. sortedDeals tags each order with its side and sorts the lot, useLongList limits
 * how many are drawn, and DealRow turns each into a DealLine. Whether a row is new comes from the
 * seen map passed in; opening a row first marks the deal as seen and then hands the order to the
 * parent.
 */
import type { P2POrder, P2POverview } from "@contract/p2p.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { Empty, Icon } from "@/core/ui/kit.ts"
import { COIN, fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"
import { DealLine } from "./deal-line.tsx"
import { isActiveOrder, lastMessagePreview } from "./order-texts.ts"
import { isDealUnseen, markDealSeen, orderTimeMs, type SeenMap } from "./shared/p2p-marks.ts"
import { StateChip } from "./state-chip.tsx"

interface Props {
  data: P2POverview
  seen: SeenMap
  onOpenDeal: (order: P2POrder) => void
  onOpenAd?: () => void
  /** The person's sales, without the row of the listing itself. */
  onlyDeals?: boolean
}

interface Item {
  order: P2POrder
  /**
   * Which list the order came from. It picks the arrow and the word, and is part of the row's key,
   * so the same id in both lists gives two distinct keys.
   */
  side: "sell" | "buy"
}

/**
 * A deal without messages falls back to its last update. Sorting, the time on the row and the seen
 * mark on opening share this value.
 */
const lastTime = ({ last_message, updated_at }: P2POrder) => last_message?.at ?? updated_at
/**
 * Active deals come first, those merely created next, all others last.
 */
const rank = (order: P2POrder) => (isActiveOrder(order) ? 2 : order.status === "created" ? 1 : 0)

/** What waits for somebody first, then by the last thing that happened. */
export function sortedDeals({ orders, buys }: Pick<P2POverview, "orders" | "buys">, onlyDeals = false): Item[] {
  // Spread into a new array, because the sort below works in place and would otherwise reorder the
  // arrays in the parent's data.
  const items: Item[] = [
    ...orders.map((order) => ({ order, side: "sell" as const })),
    ...(onlyDeals ? [] : buys.map((order) => ({ order, side: "buy" as const }))),
  ]
  // Rank outweighs time: an active deal from 10:00 stands above a completed one from 12:00. Within
  // a rank the later time wins, and at equal times the higher id, which keeps the order stable
  // between loads.
  return items.sort(
    ({ order: a }, { order: b }) =>
      rank(b) - rank(a) || orderTimeMs(lastTime(b)) - orderTimeMs(lastTime(a)) || b.id - a.id,
  )
}

export function P2PDealsList({ data, seen, onOpenDeal, onOpenAd, onlyDeals }: Props) {
  const { listing } = data
  const items = sortedDeals(data, onlyDeals)
  const [shown, more] = useLongList(items)
  return (
    <>
      {!onlyDeals && listing && (
        <div className="list">
          <DealLine
            mark="P2P"
            title="Объявление"
            right={listing.listed && <Icon name="pin" size={15} />}
            sub={
              listing.listed
                ? `Выставлено · заморожено ${fmtVlm(listing.listing_hold)} ${COIN}${listing.online_now ? " · на линии" : ""}`
                : "Нажмите, чтобы выставить. Сумма сразу заморозится."
            }
            onOpen={onOpenAd}
          />
        </div>
      )}
      {items.length > 0 ? (
        <div className="list">
          {shown.map(({ order, side }) => (
            <DealRow
              key={`${side}${order.id}`}
              order={order}
              isSale={side === "sell"}
              isNew={isDealUnseen(order, seen)}
              onOpen={() => {
                // Marked up to the time shown on the row, so a message that arrives later can
                // still make the deal new again.
                markDealSeen(order.id, lastTime(order))
                onOpenDeal(order)
              }}
            />
          ))}
          {more}
        </div>
      ) : (
        <Empty
          icon="exchange"
          title="Сделок пока нет"
          text={
            onlyDeals
              ? "Когда покупатель выберет вас, здесь появится «Сделка №…». Переписка по каждой сделке сохраняется."
              : "Здесь будут ваши покупки и продажи: «Сделка №…». Переписка по каждой сделке сохраняется."
          }
        />
      )}
    </>
  )
}

interface RowProps {
  order: P2POrder
  isSale: boolean
  isNew: boolean
  onOpen: () => void
}

function DealRow({ order, isSale, isNew, onOpen }: RowProps) {
  return (
    <DealLine
      mark={{ icon: isSale ? "arrowUp" : "arrowDown" }}
      title={`Сделка #${order.id}`}
      right={<time>{formatListTime(lastTime(order))}</time>}
      isNew={isNew}
      sub={`${isSale ? "Продажа" : "Покупка"} · ${fmtRubExact(order.pay_total_rub)} · ${lastMessagePreview(order)}`}
      onOpen={onOpen}
    >
      <StateChip status={order.status} />
      {isNew && <span className="badge">новое</span>}
    </DealLine>
  )
}
