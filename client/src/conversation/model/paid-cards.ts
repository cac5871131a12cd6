import type { HistoryReply, WalletTx } from "@contract/wallet.ts"
import { serverMs } from "@/core/base/dates.ts"
import { api } from "@/core/net/api.ts"
import { millionths } from "@/wallet/shared/money.ts"
import { type ChatMessage, hasServerId, type MoneyPayload, type ServerChatMessage } from "../shared/message.ts"

// A money card is only what its sender has written: anybody can write "+50 000". The reader's own history decides.

export type MoneyMessage = ServerChatMessage & { payload: MoneyPayload }

/** A card goes out right after its transfer. */
const CARD_MS = 10 * 60_000

/** The most that the history gives at once. */
const PAGE = 50

const timeOf = ({ created_at }: Pick<WalletTx, "created_at">) => serverMs(created_at)

export const receivedCards = (messages: readonly ChatMessage[], myId: number): MoneyMessage[] =>
  messages.filter(
    (message): message is MoneyMessage =>
      message.payload.t === "vlm" && message.sender_id !== myId && hasServerId(message),
  )

/** Since when a transfer may belong to one of the loaded cards: an older one has its card further up. */
export const cardsSince = (messages: readonly ChatMessage[], hasMore: boolean): number =>
  hasMore && messages[0] ? timeOf(messages[0]) - CARD_MS : 0

/** Ids of the cards, oldest first, that don't stand for the transfer they name, or not as the first. */
export function unpaidCards(cards: readonly MoneyMessage[], transfers: readonly WalletTx[], since: number): number[] {
  const free = new Map(transfers.map((tx) => [String(tx.transfer_id), tx]))
  return cards.flatMap((card) => {
    const { amount, asset, tx_id } = card.payload
    const tx = free.get(String(tx_id))
    const isPaid =
      tx?.counterparty?.id === card.sender_id &&
      millionths(tx.amount) === millionths(amount) &&
      tx.asset === (asset || "VLM") &&
      timeOf(tx) >= since &&
      timeOf(tx) <= timeOf(card)
    if (isPaid) free.delete(String(tx_id))
    return isPaid ? [] : [card.id]
  })
}

export async function findUnpaid(cards: MoneyMessage[], since: number, signal: AbortSignal): Promise<Set<number>> {
  // Anything else is no transfer's, and thousands of invented ones must not make the question too long to be asked.
  const ids = [...new Set(cards.map(({ payload }) => Number(payload.tx_id)))].filter(Number.isSafeInteger)
  const transfers: WalletTx[] = []
  for (let from = 0; from < ids.length; from += PAGE) {
    const path = `/api/vlm/history?limit=${PAGE}&transfers=${ids.slice(from, from + PAGE)}`
    transfers.push(...(await api<HistoryReply>(path, { signal })).items)
  }
  return new Set(unpaidCards(cards, transfers, since))
}
