import { api } from "@/core/net/api.ts"
import { openPromoLink } from "@/services/shared/promo-link.ts"
import type { ChatMessage } from "../../shared/message.ts"
import buttons from "../bot-buttons.module.css"

interface Props {
  msg: ChatMessage
  button: { label: string; url: string }
}

/** Under a post of the news, in the place of a bot's buttons. */
export function LinkButton({ msg, button: { label, url } }: Props) {
  const press = () => {
    // Whether the press is counted matters to nobody here.
    api("/api/news/click", { method: "POST", body: { message_id: msg.id } }).catch(() => {})
    openPromoLink(url)
  }
  return (
    <div className={buttons.buttons}>
      <button type="button" className={buttons.button} onClick={press}>
        {label}
      </button>
    </div>
  )
}
