import type { PrivacyReply } from "@contract/privacy.ts"
import { useRef, useState } from "react"
import { latest, runSerial } from "@/core/base/async.ts"
import { raise } from "@/core/base/window-events.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Row, Toggle, useToast } from "@/core/ui/kit.ts"
import css from "./privacy.module.css"

/** The person's settings; a change shows at once and goes back when it fails. */
function usePrivacy() {
  const { data, setData } = useLoad((signal) => api<PrivacyReply>("/api/privacy", { signal }), [])
  const toast = useToast()
  const [{ inTurn, begin }] = useState(() => ({ inTurn: runSerial(), begin: latest() }))
  const kept = useRef<PrivacyReply>(undefined)
  /** Returns whether it is kept. A time is changed at every digit: the next change doesn't wait for the last answer. */
  const save = async (change: PrivacyReply): Promise<boolean> => {
    const isLatest = begin()
    kept.current ??= data
    setData((old) => ({ ...old, ...change }))
    try {
      await inTurn(() => api("/api/privacy", { method: "PATCH", body: change }))
      kept.current = { ...kept.current, ...change }
      return true
    } catch (error) {
      tellFailure(toast, error)
      if (isLatest()) setData(kept.current ?? {})
      return false
    }
  }
  return [data, save] as const
}

export function NotifyTextRow() {
  const [privacy, save] = usePrivacy()
  const shown = privacy?.notify_text !== "hide"
  const change = async (on: boolean) => {
    if (await save({ notify_text: on ? "show" : "hide" })) raise("vm:notify-text", on)
  }
  return (
    <Row
      icon="eye"
      title="Текст в уведомлениях"
      sub={shown ? "Имя и начало сообщения видно в уведомлении" : "Скрыт: только «Новое сообщение», без имени и текста"}
      right={<Toggle checked={shown} disabled={!privacy} onChange={(on) => void change(on)} />}
    />
  )
}

interface Hours {
  from: string
  to: string
}
const NIGHT: Hours = { from: "23:00", to: "08:00" }

export function QuietHoursRow() {
  const [privacy, save] = usePrivacy()
  const { quiet_from: from, quiet_to: to } = privacy ?? {}
  const hours = from && to ? { from, to } : null
  const change = async (next: Hours | null) => {
    const done = await save({
      quiet_from: next?.from ?? null,
      quiet_to: next?.to ?? null,
      ...(next && { tz_min: -new Date().getTimezoneOffset() }),
    })
    if (done) raise("vm:quiet-hours", next ?? {})
  }
  const setEnd = (end: keyof Hours, time: string) => {
    if (!hours || !time || Object.values(hours).includes(time)) return
    void change({ ...hours, [end]: time })
  }
  return (
    <Row
      icon="moon"
      title="Не беспокоить"
      sub={
        hours
          ? `С ${hours.from} до ${hours.to} сообщения приходят без звука. Звонки — как обычно`
          : "Ночью сообщения приходят без звука, звонки — как обычно"
      }
      right={<Toggle checked={hours !== null} disabled={!privacy} onChange={(on) => void change(on ? NIGHT : null)} />}
    >
      {hours && (
        <div className={css.hours}>
          <label>
            с
            <input type="time" value={hours.from} onChange={(event) => setEnd("from", event.target.value)} />
          </label>
          <label>
            до
            <input type="time" value={hours.to} onChange={(event) => setEnd("to", event.target.value)} />
          </label>
        </div>
      )}
    </Row>
  )
}
