/*
 * Draws a call as a line of its own in the chat, with its outcome, time and length, and a button
 * to call back when a handler is given. Wording and colour depend on the status together with who
 * made the call.
 */
import { formatTime } from "@/core/base/dates.ts"
import { cls } from "@/core/ui/cls.ts"
import { IconBtn } from "@/core/ui/kit.ts"
import type { ChatMessage } from "../../shared/message.ts"
import css from "./alone.module.css"

interface Call {
  type: string
  status: string
  duration?: number
}

function callTitle({ type, status }: Call, mine: boolean): string {
  const call = type === "video" ? "видеозвонок" : "звонок"
  if (status === "ended") return `${mine ? "Исходящий" : "Входящий"} ${call}`
  if (status === "declined") return mine ? "Звонок отклонён" : "Вы отклонили"
  // Any status other than the two above lands here, so an unknown one reads as an unanswered call.
  return mine ? "Нет ответа" : `Пропущенный ${call}`
}

function callDuration(seconds: number): string {
  // Seconds are dropped once there are hours: 3725 gives "1 ч 2 мин", 125 gives "2 мин 5 с" and 45
  // gives "45 с".
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)]
  if (hours > 0) return `${hours} ч ${minutes} мин`
  return minutes > 0 ? `${minutes} мин ${seconds % 60} с` : `${seconds} с`
}

interface Props {
  msg: ChatMessage
  call: Call
  mine: boolean
  onCallBack?: (type: string) => void
}

/** Stands in place of a whole row. */
export function CallBubble({ msg, call, mine, onCallBack }: Props) {
  const { type, status, duration } = call
  // The arrow is marked for either side, the whole line just for an incoming call.
  const isMissed = status === "missed" || status === "declined"
  return (
    <div id={`msg-${msg.id}`} className={cls(css.call, mine && css.own)}>
      <div className={css.lines}>
        <b>{callTitle(call, mine)}</b>
        <span className={cls(css.when, isMissed && !mine && css.missed)}>
          <i className={cls(isMissed && css.missed)}>{mine ? "↗" : "↙"}</i> {formatTime(msg.created_at)}
          {status === "ended" && duration !== undefined && `, ${callDuration(duration)}`}
        </span>
      </div>
      {onCallBack && (
        <IconBtn name={type === "video" ? "video" : "phone"} title="Перезвонить" onClick={() => onCallBack(type)} />
      )}
    </div>
  )
}
