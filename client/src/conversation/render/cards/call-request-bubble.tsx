/*
 * Draws a request for permission to call, both for the one who asked and for the one who is asked.
 * The status and the age of the request together decide the words, the answer buttons and the call
 * button. An answer is posted to the server and told in a toast, while the status on the bubble
 * still comes from the props.
 */
import type { CallRequest, CallRequestReply } from "@contract/calls.ts"
import { formatTime, parseServerTime } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn, useToast } from "@/core/ui/kit.ts"
import type { ChatMessage } from "../../shared/message.ts"
import css from "./alone.module.css"

const DAY = 24 * 3_600_000

/**
 * A pending request lapses once it is more than 24 hours old; an answered one doesn't lapse. With
 * a time 25 hours back, 90 000 000 ms exceed the 86 400 000 of DAY, so the result is true. A time
 * that can't be read counts as now: the age is 0 and the request stays open.
 */
export const isExpired = ({ status, at }: Pick<CallRequest, "status" | "at">, now = Date.now()): boolean =>
  status === "pending" && now - (parseServerTime(at)?.getTime() ?? now) > DAY

/**
 * Expiry has to be asked first, since an expired request still has the status "pending". The empty
 * text, for a reader who has yet to answer, makes the bubble drop the separator dot as well.
 */
function statusText(status: CallRequest["status"], expired: boolean, mine: boolean): string {
  if (expired) return "без ответа"
  if (status === "allowed") return mine ? "разрешено — можно звонить" : "вы разрешили звонки"
  if (status === "declined") return mine ? "отклонён" : "вы отклонили"
  return mine ? "ждём ответа" : ""
}

interface Props {
  msg: ChatMessage
  request: CallRequest
  mine: boolean
  onCallBack?: (type: string) => void
}

/** Somebody who may not call asks to be allowed. Stands in place of a whole row. */
export function CallRequestBubble({ msg, request, mine, onCallBack }: Props) {
  const { id, type, status } = request
  const toast = useToast()
  const expired = isExpired(request)
  const video = type === "video"
  const words = statusText(status, expired, mine)
  // While this holds, the one asked sees the two answer buttons, and may call back without
  // answering first.
  const isOpen = status === "pending" && !expired
  const [answer, busy] = useAction(async (allow: boolean) => {
    const path = `/api/calls/requests/${id}/answer`
    // Renamed because the prop is called request too. If the reply brings no request, the toast
    // goes by the button that was pressed.
    const { request: answered } = await api<CallRequestReply>(path, { method: "POST", body: { allow } })
    // The first answer counts, and that may have been given on another device.
    if (answered ? answered.status === "allowed" : allow)
      toast("Разрешено: теперь этот человек может вам звонить", "success")
    else toast("Запрос отклонён")
  })
  const kind = video ? "видеозвонок" : "звонок"
  return (
    <div id={`msg-${msg.id}`} className={cls(css.call, mine && css.own)}>
      <div className={css.lines}>
        <b>{mine ? `Запрос на ${kind}` : `Просит разрешить ${kind}`}</b>
        <span className={cls(css.when, (expired || status === "declined") && css.missed)}>
          <Icon name={video ? "video" : "phone"} size={13} /> {formatTime(msg.created_at)}
          {words && ` · ${words}`}
        </span>
        {!mine && isOpen && (
          <span className={css.choices}>
            <button type="button" className="btn primary sm" disabled={busy} onClick={() => void answer(true)}>
              Разрешить
            </button>
            <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void answer(false)}>
              Отклонить
            </button>
          </span>
        )}
      </div>
      {onCallBack && (status === "allowed" || (!mine && isOpen)) && (
        <IconBtn
          name={video ? "video" : "phone"}
          title={mine ? "Позвонить" : "Позвонить сейчас"}
          aria-label="Позвонить"
          onClick={() => onCallBack(type)}
        />
      )}
    </div>
  )
}
