/*
 * Draws one tick or two by comparing a message's id with the chat's delivered mark, and colours
 * them once somebody other than the user has read it.
 */
import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { Icon } from "@/core/ui/kit.ts"
import css from "./chat-row.module.css"

interface Props {
  chat: Pick<Chat, "delivered_id">
  last: Message
  meId: number
}

/** How far one's own last message has come: sent, delivered, read. */
export function ReadTicks({ chat, last, meId }: Props) {
  const read = last.reads?.some((mark) => mark.user_id !== meId) ?? false
  // With delivered_id 40, message 40 is delivered and 41 only sent; a missing mark counts as 0.
  const delivered = read || last.id <= (chat.delivered_id ?? 0)
  return (
    <span
      className={read ? css.read : css.ticks}
      role="img"
      aria-label={read ? "Прочитано" : delivered ? "Доставлено" : "Отправлено"}
    >
      <Icon name={delivered ? "checks" : "check"} size={16} />
    </span>
  )
}
