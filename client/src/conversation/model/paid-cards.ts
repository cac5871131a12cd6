import type { HistoryReply, WalletTx } from "@contract/wallet.ts"
import { api } from "@/core/net/api.ts"
import { millionths } from "@/wallet/shared/money.ts"
import {
  type ChatMessage,
  hasServerId,
  type MoneyPayload,
  paymentSendId,
  type ServerChatMessage,
} from "../shared/message.ts"

// A money card is only what its sender has written: anybody can write "+50 000". The reader's own history decides.

export type MoneyMessage = ServerChatMessage & { payload: MoneyPayload }

/** The most that the history gives at once. */
const PAGE = 50

export const receivedCards = (messages: readonly ChatMessage[], myId: number): MoneyMessage[] =>
  messages.filter(
    (message): message is MoneyMessage =>
      message.payload.t === "vlm" && message.sender_id !== myId && hasServerId(message),
  )

/** Ids of the cards that don't stand for the transfer they name. Their send id is its own: a second card can't have it. */
export function unpaidCards(cards: readonly MoneyMessage[], transfers: readonly WalletTx[]): number[] {
  const byCard = new Map(transfers.map((tx) => [paymentSendId(tx.transfer_id!), tx]))
  const isPaid = ({ sender_id, meta, payload: { amount, asset } }: MoneyMessage) => {
    const tx = byCard.get(meta.client_id ?? "")
    return (
      tx?.counterparty?.id === sender_id &&
      millionths(tx.amount) === millionths(amount) &&
      tx.asset === (asset || "VLM")
    )
  }
  return cards.filter((card) => !isPaid(card)).map(({ id }) => id)
}

export async function findUnpaid(cards: MoneyMessage[], signal: AbortSignal): Promise<Set<number>> {
  // Anything else is no transfer's, and thousands of invented ones must not make the question too long to be asked.
  const ids = [...new Set(cards.map(({ payload }) => Number(payload.tx_id)))].filter(Number.isSafeInteger)
  const transfers: WalletTx[] = []
  for (let from = 0; from < ids.length; from += PAGE) {
    const path = `/api/vlm/history?limit=${PAGE}&transfers=${ids.slice(from, from + PAGE)}`
    transfers.push(...(await api<HistoryReply>(path, { signal })).items)
  }
  return new Set(unpaidCards(cards, transfers))
}
