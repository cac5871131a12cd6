import type { EscrowRecord } from "@contract/message.ts"
import { useState } from "react"
import type { ChatMessage } from "@/conversation/shared/message.ts"
import { formatTime } from "@/core/base/dates.ts"
import { Icon } from "@/core/ui/kit.ts"
import { StatusChip } from "./deal-bits.tsx"
import { fmtDealAmount } from "./deal-status.ts"
import { DealView } from "./deal-view.tsx"
import css from "./escrow-msg-card.module.css"

interface Props {
  msg: ChatMessage
  /** The deal as it was when the message was written. */
  escrow: EscrowRecord
}

/** Stands in a chat in place of a whole row. */
export function EscrowMsgCard({ msg, escrow }: Props) {
  const [isOpen, setOpen] = useState(false)
  const { id, amount, title, status } = escrow
  return (
    <div id={`msg-${msg.id}`} className={css.card}>
      <button type="button" onClick={() => setOpen(true)}>
        <b>
          <Icon name="shield" size={18} /> Сделка #{id} · {fmtDealAmount(amount)}
        </b>
        <span>{title}</span>
        <StatusChip status={status} />
        <span>{msg.payload.text || msg.content}</span>
        <small>{formatTime(msg.created_at)} · нажмите, чтобы открыть</small>
      </button>
      <DealView id={isOpen ? id : null} onClose={() => setOpen(false)} />
    </div>
  )
}
