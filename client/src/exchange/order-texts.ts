/*
 * Puts orders, messages, sellers and requisites into the words that people read, and answers what
 * state an order is in. The predicates come first and the texts build on them: `stateText` asks
 * `isModerated`, which in turn asks `isActiveOrder`. The functions are pure and decide by the
 * order's status and `can` flags, never by a clock. Several sentences quote button labels, so they
 * have to change together with those buttons.
 */
import type {
  OperatorOffer,
  OrderCan,
  P2PMessage,
  P2POrder,
  P2PRole,
  P2PSender,
  P2PStatus,
  PayRequisites,
} from "@contract/p2p.ts"
import { capitalized } from "@/core/base/format.ts"
import { COIN, fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"

/**
 * `open` is left out for final states, so a missing value reads as a deal that is over.
 */
interface StateLabel {
  label: string
  color: "" | "amber" | "red" | "green"
  /** The deal still runs: it is looked after every few seconds. */
  open?: boolean
}

/** In the order of a deal's life. */
export const P2P_STATE_LABELS: Record<P2PStatus, StateLabel> = {
  created: { label: "ждёт выбора", color: "", open: true },
  awaiting_payment: { label: "ждёт оплаты", color: "amber", open: true },
  paid: { label: "оплата отмечена", color: "amber", open: true },
  disputed: { label: "спор", color: "red", open: true },
  completed: { label: "завершена", color: "green" },
  cancelled: { label: "отменена", color: "" },
  expired: { label: "истекла", color: "" },
}

/** A state that this version doesn't know shows its own name. */
export const stateLabel = (status: P2PStatus): StateLabel =>
  (P2P_STATE_LABELS as Partial<typeof P2P_STATE_LABELS>)[status] ?? { label: status, color: "" }

/** Money is under way. */
export const isActiveOrder = ({ status }: Pick<P2POrder, "status">) =>
  status === "awaiting_payment" || status === "paid" || status === "disputed"

/** A moderator decides: no deadline runs, and nobody is asked for money. */
export const isModerated = (order: Pick<P2POrder, "status" | "mod_invited">) =>
  order.status === "disputed" || (order.mod_invited === true && isActiveOrder(order))

/**
 * Not the opposite of `isActiveOrder`: a `created` order is neither active nor closed.
 */
export const isClosedOrder = ({ status }: Pick<P2POrder, "status">) =>
  status === "completed" || status === "cancelled" || status === "expired"

/**
 * Only a missing `payout_amount` falls back to the order's amount; a payout of 0 stays 0.
 */
export const creditedCoins = ({ payout_amount, amount_usdt }: P2POrder) => payout_amount ?? amount_usdt

/** What the state means, and what the reader has to do now. */
export function stateText(order: P2POrder, role: P2PRole): string | null {
  const { can, mod_invited, pay_window_min, confirm_window_min } = order
  const isSeller = role === "operator"
  const amount = fmtRubExact(order.pay_total_rub)
  // An order with an invited moderator is read as disputed, whatever active status it has: `paid`
  // with `mod_invited` gets the dispute's text and not the one about waiting for the seller.
  // Closed orders keep their own text, as `isModerated` is false for them even if a moderator was
  // once invited.
  switch (isModerated(order) ? "disputed" : order.status) {
    case "awaiting_payment":
      return isSeller
        ? `Покупатель переводит ${amount} на ваши реквизиты. Ничего не нажимайте, пока деньги не придут. Если он не нажмёт «Я оплатил» за ${pay_window_min} мин, сделка отменится и монеты вернутся в объявление.`
        : `Переведите ${amount} по реквизитам ниже и нажмите «Я оплатил». На это ${pay_window_min} мин — если не нажать, сделка отменится.`
    case "paid":
      if (isSeller) {
        return `Покупатель отметил оплату. Проверьте приложение банка: пришло ${amount} — «Деньги получены». Денег нет — «Денег нет — спор».`
      }
      // The service's flag tells that the seller's time is up. Until it is set the buyer reads how
      // long to wait, and no button is named that isn't there yet.
      return can.dispute
        ? "Продавец не подтвердил вовремя. Если деньги ушли — «Открыть спор» и приложите чек в чате. Если вы не переводили — «Я не платил»."
        : `Ждём, пока продавец увидит деньги и подтвердит. Если он не подтвердит за ${confirm_window_min} мин, появится «Открыть спор».`
    case "disputed": {
      // Shared by both sides and ending in a blank, since each goes on with its own sentence. An
      // invitation is told apart from a dispute by `mod_invited`, also once the status is
      // `disputed`.
      const start = `${mod_invited ? "Ждём модератора" : "Спор"}: решение примет модератор, время не идёт, монеты заморожены. `
      if (isSeller) {
        return `${start}Приложите выписку поступлений в чате. Если деньги всё-таки пришли — «Деньги получены — закрыть спор».`
      }
      // Names the button the buyer really has: cancelling where that is allowed, otherwise the
      // label that `admit` carries in a moderated order.
      const wayOut = can.cancel ? "Отменить сделку" : "Я не платил — закрыть спор"
      return `${start}Приложите чек перевода в чате. Если вы не переводили деньги — «${wayOut}».`
    }
    case "completed": {
      // The same number serves both sides, told to the seller as coins gone and to the buyer as
      // coins credited.
      const coins = `${fmtVlm(creditedCoins(order))} ${COIN}`
      return `Сделка завершена: ${coins} ${isSeller ? "ушли покупателю" : "зачислены на ваш баланс"}.`
    }
    case "cancelled":
      return isSeller ? "Сделка отменена, монеты разморожены и вернулись к вам." : "Сделка отменена."
    case "expired":
      if (isSeller) {
        return "Покупатель не нажал «Я оплатил» вовремя — сделка отменилась, монеты вернулись к вам."
      }
      // An expired deal can still be disputed while the service allows it; without the flag, the
      // late payment isn't mentioned.
      return can.dispute
        ? "Время на оплату вышло, сделка отменилась. Если вы всё-таки перевели деньги — «Я оплатил позже — спор» и приложите чек в чате."
        : "Время на оплату вышло, сделка отменилась."
    // A `created` order and a status unknown here have no text, so the caller must be ready for
    // null.
    default:
      return null
  }
}

export const SENDERS: Record<P2PSender, string> = {
  customer: "покупатель",
  operator: "продавец",
  merchant: "магазин",
  moderator: "модератор",
  system: "система",
}
export const senderName = (sender: P2PSender) => capitalized(SENDERS[sender])

/** The two have talked and not agreed, or nobody but a moderator can decide. */
export function needsModerator(
  { can, status, invite_after = 4 }: Pick<P2POrder, "status" | "invite_after"> & { can: Pick<OrderCan, "invite"> },
  messages: Pick<P2PMessage, "sender">[],
): boolean {
  // The flag comes before all else: without it not even a dispute offers a moderator.
  if (!can.invite) return false
  const ofSeller = messages.filter(({ sender }) => sender === "operator").length
  // A merchant speaks for the buyer's side. Messages of the system and of moderators count for
  // neither.
  const ofBuyer = messages.filter(({ sender }) => sender === "customer" || sender === "merchant").length
  // Outside a dispute both sides must have spoken and the sum must reach `invite_after`: three
  // messages of the seller and one of the buyer make 4 and are enough, four of the seller alone
  // are not.
  return status === "disputed" || (ofSeller > 0 && ofBuyer > 0 && ofSeller + ofBuyer >= invite_after)
}

/** What was said may have come by another way already. */
export const withMessage = <Talk extends { messages: P2PMessage[] }>(talk: Talk, message: P2PMessage): Talk =>
  talk.messages.some(({ id }) => id === message.id) ? talk : { ...talk, messages: [...talk.messages, message] }

/** What was said last, for lists. */
export function lastMessagePreview({ last_message: last, status }: P2POrder): string {
  // An order without a message, or with one that has no text, shows its state instead.
  if (!last?.text) return stateLabel(status).label
  // The system's words stand without a name before them.
  if (last.sender === "system") return last.text
  return `${last.mine ? "Вы" : senderName(last.sender)}: ${last.text}`
}

/** Where the money goes, above the requisites themselves. */
export function requisitesTitle({ type, bank, holder }: PayRequisites): string {
  const way = type === "text" ? bank || "Реквизиты" : type === "sbp" ? "По СБП" : "На карту"
  // The bank is added for `sbp` alone, giving "По СБП · Т-Банк · Анна С."; for free text it is
  // already the first part. Empty parts leave no separator behind.
  return [way, type === "sbp" && bank, holder].filter(Boolean).join(" · ")
}

/** "12 сделок · 100% успешных · ~4 мин" */
export function sellerFigures({ stats }: Pick<OperatorOffer, "stats">): string {
  // A seller without deals shows "0 сделок", while an unknown rate or time is left out rather than
  // shown as zero. Lost disputes appear from the first one on.
  const { deals = 0, success_pct, avg_confirm_min, disputes_lost = 0 } = stats
  const figures = [
    `${deals} сделок`,
    success_pct !== undefined && `${success_pct}% успешных`,
    avg_confirm_min !== undefined && `~${avg_confirm_min} мин`,
    disputes_lost > 0 && `проиграно споров: ${disputes_lost}`,
  ]
  return figures.filter(Boolean).join(" · ")
}

/** "Сбер, СБП · Т-Банк, Карта" */
export function waysToPay(banks: Pick<PayRequisites, "type" | "bank">[]): string {
  const names = banks.map(({ type, bank }) =>
    type === "text" ? bank || "Реквизиты" : type === "sbp" ? ["СБП", bank].filter(Boolean).join(" · ") : "Карта",
  )
  // A set keeps the first place of each name, so two accounts at one bank are named once and the
  // order of the list stays.
  return [...new Set(names)].join(", ")
}

/** As bank apps take it: card and phone numbers without blanks. */
export const requisitesToCopy = ({ type, details }: PayRequisites) =>
  type === "text" ? details : details.replace(/\s/g, "")

/** "7,50" */
export const amountToCopy = (rub: number) => rub.toFixed(2).replace(".", ",")
