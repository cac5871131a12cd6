import type { HistoryReply, WalletTx } from "@contract/wallet.ts"
import { serverMs } from "@/core/base/dates.ts"
import { api } from "@/core/net/api.ts"
import { millionths } from "@/wallet/shared/money.ts"
import { type ChatMessage, hasServerId, type MoneyPayload, type ServerChatMessage } from "../shared/message.ts"

// A money card is only what its sender has written: anybody can write "+50 000". The reader's own history decides.

export type MoneyMessage = ServerChatMessage & { payload: MoneyPayload }

/** A card goes out right after its transfer. */
const CARD_MS = 10 * 60_000
const MOST_PAGES = 10

const timeOf = ({ created_at }: Pick<WalletTx, "created_at">) => serverMs(created_at)

export const receivedCards = (messages: readonly ChatMessage[], myId: number): MoneyMessage[] =>
  messages.filter(
    (message): message is MoneyMessage =>
      message.payload.t === "vlm" && message.sender_id !== myId && hasServerId(message),
  )

/** Since when a transfer may belong to one of the loaded cards: an older one has its card further up. */
export const cardsSince = (messages: readonly ChatMessage[], hasMore: boolean): number =>
  hasMore && messages[0] ? timeOf(messages[0]) - CARD_MS : 0

/** Ids of the cards, oldest first, for which there is no transfer of their own. */
export function unpaidCards(cards: readonly MoneyMessage[], transfers: readonly WalletTx[], since: number): number[] {
  const free = transfers.filter((tx) => tx.type === "transfer" && tx.direction === "in" && timeOf(tx) >= since)
  return cards.flatMap((card) => {
    const { amount, asset } = card.payload
    const at = free.findIndex(
      (tx) =>
        tx.counterparty?.id === card.sender_id &&
        millionths(tx.amount) === millionths(amount) &&
        tx.asset === (asset || "VLM") &&
        timeOf(tx) <= timeOf(card),
    )
    if (at >= 0) free.splice(at, 1)
    return at >= 0 ? [] : [card.id]
  })
}

/** Asks for as much of the history as it takes. What lies too far back is believed. */
export async function findUnpaid(cards: MoneyMessage[], since: number, signal: AbortSignal): Promise<Set<number>> {
  const transfers: WalletTx[] = []
  let before: number | null = null
  for (let page = 0; page < MOST_PAGES; page++) {
    const path: string = `/api/vlm/history?limit=50${before ? `&before=${before}` : ""}&dir=in`
    const { items, next }: HistoryReply = await api(path, { signal })
    transfers.push(...items)
    const unpaid = unpaidCards(cards, transfers, since)
    if (unpaid.length === 0 || !next || timeOf(items.at(-1)!) < since) return new Set(unpaid)
    before = next
  }
  return new Set()
}
