/*
 * Offers a sheet for choosing a future moment, by a preset row or by a date field. Both ways meet
 * in one check of the allowed range, and a time that passes goes to the caller's onPick, whose
 * running state blocks the submit button. The field holds local text, which is parsed into a Date
 * again at each render. The time helpers take the current time as an argument, so they can be
 * tested with a fixed clock.
 */
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Sheet, Spinner } from "@/core/ui/kit.ts"
import { sendTimeLabel, toLocalInputValue } from "../model/send-time.ts"

const SCHEDULED_NOTE = "Сообщение ждёт на сервере в зашифрованном виде и уйдёт само, даже если телефон будет выключен."
const MINUTE = 60_000
const SOONEST = 30_000
const FARTHEST = 365 * 24 * 60 * MINUTE
/** From then on there is not much left of the evening. */
const EVENING_ENDS = 19

interface Props {
  onClose: () => void
  /** While it runs nothing can be chosen twice; its failure is shown, and the sheet stays. */
  onPick: (date: Date) => Promise<unknown>
  title?: string
  /** What the button says before the time. */
  action?: string
  note?: string
  /** Offers times that are near. */
  soon?: boolean
}

/**
 * Seconds are cut off, so the result can be almost a minute nearer than asked: at 12:00:40, 60
 * minutes give 13:00:00, which is 59 min 20 s away.
 */
const inMinutes = (minutes: number, now: Date) => {
  const date = new Date(now.getTime() + minutes * MINUTE)
  date.setSeconds(0, 0)
  return date
}
/**
 * Built from local calendar parts, so a day past the end of the month rolls over: on 31 January,
 * one day on is 1 February.
 */
const atHour = (hour: number, days: number, now: Date) =>
  new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, hour)

/**
 * The rows go from near to far. At 18:30 without soon they are 19:30, 20:00 today, then 9:00 and
 * 20:00 tomorrow.
 */
export function presetTimes(soon: boolean, now = new Date()): [title: string, date: Date][] {
  return [
    ...(soon ? ([["Через 20 минут", inMinutes(20, now)]] as [string, Date][]) : []),
    ["Через час", inMinutes(60, now)],
    ...(soon ? ([["Через 3 часа", inMinutes(180, now)]] as [string, Date][]) : []),
    ...(now.getHours() < EVENING_ENDS ? ([["Сегодня вечером", atHour(20, 0, now)]] as [string, Date][]) : []),
    ["Завтра утром", atHour(9, 1, now)],
    ["Завтра вечером", atHour(20, 1, now)],
  ]
}

/**
 * Both ends are exclusive, and an invalid date is refused because NaN fails each comparison.
 */
export const isSendTime = (date: Date, now = Date.now()): boolean =>
  date.getTime() - now > SOONEST && date.getTime() - now < FARTHEST

/** Asks for a time to come. */
export function SendLaterSheet({ title = "Отправить позже", onClose, ...rest }: Props) {
  return (
    <Sheet open title={title} onClose={onClose}>
      <Times {...rest} />
    </Sheet>
  )
}

function Times({
  onPick,
  action = "Отправить",
  note = SCHEDULED_NOTE,
  soon = false,
}: Omit<Props, "title" | "onClose">) {
  const [value, setValue] = useState(() => toLocalInputValue(inMinutes(60, new Date())))
  const [run, busy] = useAction(onPick)
  const date = new Date(value)
  // A refused time moves the field to an hour from now instead of calling onPick; the new value
  // also redraws the rows with fresh times.
  const pick = (time: Date) => {
    if (isSendTime(time)) void run(time)
    // Time has gone on since the sheet was drawn.
    else setValue(toLocalInputValue(inMinutes(60, new Date())))
  }
  // A cleared field makes an invalid date, so this is false and the button shows its hint without
  // formatting that date.
  const fits = isSendTime(date)
  return (
    <form onSubmit={inPage(() => pick(date))}>
      <div className="list" aria-busy={busy}>
        {presetTimes(soon).map(([label, time]) => (
          <Row key={label} icon="clock" title={label} sub={sendTimeLabel(time)} onClick={() => pick(time)} />
        ))}
      </div>
      <div className="card">
        <Field label="Дата и время">
          <input
            className="input"
            type="datetime-local"
            value={value}
            min={toLocalInputValue(new Date())}
            onChange={(event) => setValue(event.target.value)}
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={!fits || busy}>
          {busy ? <Spinner size={18} /> : fits ? `${action} ${sendTimeLabel(date)}` : "Выберите время позже текущего"}
        </button>
      </div>
      <p className="hint">{note}</p>
    </form>
  )
}
