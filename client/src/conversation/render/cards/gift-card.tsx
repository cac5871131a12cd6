/*
 * Draws a gift with its edition, the coins attached and the sender's words, leaving out what the
 * record doesn't have. Number 3 of a supply of 100 reads "№3/100", and without a supply "№3".
 */
import type { GiftRecord } from "@contract/message.ts"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { formatTime } from "@/core/base/dates.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import type { ChatMessage } from "../../shared/message.ts"
import css from "./alone.module.css"

/** Stands in place of a whole row. */
export function GiftCard({ msg, gift, myId }: { msg: ChatMessage; gift: GiftRecord; myId: number }) {
  const { emoji, title, edition_no, supply, from, to, attached_vlm, message } = gift
  // Whoever isn't the recipient, the sender included, reads whom the gift is for.
  const people = to.id === myId ? `от ${from?.display_name || "Анонимный отправитель"}` : `для ${to.display_name}`
  // Both a sum of 0 and review mode leave the coins out.
  const sum = attached_vlm && !REVIEW_MODE ? ` · +${fmtVlm(attached_vlm)} ${COIN}` : ""
  return (
    <div id={`msg-${msg.id}`} className={css.gift}>
      <span className={css.emoji}>{emoji}</span>
      <b>
        {title}
        {edition_no ? ` №${edition_no}${supply ? `/${supply}` : ""}` : ""}
      </b>
      <span>
        {people}
        {sum}
      </span>
      {message && <q>{message}</q>}
      <time>{formatTime(msg.created_at)}</time>
    </div>
  )
}
