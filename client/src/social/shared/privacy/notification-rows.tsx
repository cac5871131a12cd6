/*
 * Draws two settings rows, one for the text in notifications and one for the quiet hours. Both
 * read their state from the privacy reply they are given and send a patch through `save`, which
 * shows the change before the server answers and resolves to whether it was kept. The window
 * events are raised after a kept change, so listeners don't act on a value that was rolled back.
 */
import { raise } from "@/core/base/window-events.ts"
import { Row, Toggle } from "@/core/ui/kit.ts"
import css from "./privacy.module.css"
import type { Privacy } from "./use-privacy.ts"

export function NotifyTextRow({ privacy: { data, save } }: { privacy: Privacy }) {
  // Anything but "hide" counts as shown, so a missing field reads as on; the toggle stays disabled
  // until the reply is there.
  const shown = data?.notify_text !== "hide"
  const change = async (on: boolean) => {
    if (await save({ notify_text: on ? "show" : "hide" })) raise("vm:notify-text", on)
  }
  return (
    <Row
      icon="eye"
      title="Текст в уведомлениях"
      sub={shown ? "Имя и начало сообщения видно в уведомлении" : "Скрыт: только «Новое сообщение», без имени и текста"}
      right={<Toggle checked={shown} disabled={!data} onChange={(on) => void change(on)} />}
    />
  )
}

interface Hours {
  from: string
  to: string
}
const NIGHT: Hours = { from: "23:00", to: "08:00" }

export function QuietHoursRow({ privacy: { data, save } }: { privacy: Privacy }) {
  const { quiet_from: from, quiet_to: to } = data ?? {}
  // Quiet hours need both ends: with one of them missing or null the row shows them as off.
  const hours = from && to ? { from, to } : null
  const change = async (next: Hours | null) => {
    // Nulls switch the hours off. The offset goes along when hours are set, as minutes east of
    // UTC: `getTimezoneOffset` gives -180 for UTC+3, so 180 is sent.
    const done = await save({
      quiet_from: next?.from ?? null,
      quiet_to: next?.to ?? null,
      ...(next && { tz_min: -new Date().getTimezoneOffset() }),
    })
    // An empty object tells listeners that the hours are off.
    if (done) raise("vm:quiet-hours", next ?? {})
  }
  const setEnd = (end: keyof Hours, time: string) => {
    // A cleared time input gives an empty string, which is ignored. So is a time equal to either
    // end: it changes nothing, or it would make both ends the same, such as 23:00 to 23:00.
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
      right={<Toggle checked={hours !== null} disabled={!data} onChange={(on) => void change(on ? NIGHT : null)} />}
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
