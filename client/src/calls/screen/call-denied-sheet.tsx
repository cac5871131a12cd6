/*
 * Tells why a call can't be made and, if can_request is set, offers to ask for permission. The
 * button posts the request; the answer either closes the sheet because calling is allowed by now,
 * or is kept as the request, which replaces the button with a text about waiting.
 */
import type { CallRequestReply } from "@contract/calls.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, Icon, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import type { CallDenied } from "../one/call-state.ts"
import css from "./calls-tab.module.css"

/** Why somebody can't be called, and how to ask them. */
export function CallDeniedSheet({ denied, onClose }: { denied: CallDenied; onClose: () => void }) {
  const { peer, call_type, reason, can_request } = denied
  const toast = useToast()
  // Begins with a request made earlier, so whoever has already asked sees the waiting text at
  // once. A later change of the prop is not picked up.
  const [request, setRequest] = useState(denied.request ?? null)
  const video = call_type === "video"
  const [send, sending] = useAction(async () => {
    const body = { user_id: peer.id, call_type }
    const answer = await api<CallRequestReply>("/api/calls/requests", { method: "POST", body })
    if (answer.allowed) {
      toast("Теперь можно позвонить", "success")
      return onClose()
    }
    // The markup only checks that a request exists, so a pending one with id 0 is enough when the
    // answer carries none.
    setRequest(answer.request ?? { id: 0, type: call_type, status: "pending" })
    toast(answer.already ? "Запрос уже отправлен — ждём ответа" : "Запрос отправлен", "success")
  })
  return (
    <Sheet open title={video ? "Видеозвонок недоступен" : "Звонок недоступен"} onClose={onClose}>
      <div className={css.denied}>
        <div className={css.reason}>
          <Avatar user={peer} size={52} />
          <p>{reason}</p>
        </div>
        {can_request &&
          (request ? (
            <p className={css.asked}>
              <Icon name="clock" size={18} /> Запрос отправлен. Когда {peerName(peer)} разрешит, придёт уведомление — и
              можно будет позвонить.
            </p>
          ) : (
            <button type="button" className="btn primary block" disabled={sending} onClick={() => void send()}>
              {sending ? <Spinner size={18} /> : <Icon name={video ? "video" : "phone"} size={18} />} Отправить запрос
              на звонок
            </button>
          ))}
        <button type="button" className="btn ghost block" onClick={onClose}>
          Понятно
        </button>
      </div>
    </Sheet>
  )
}
