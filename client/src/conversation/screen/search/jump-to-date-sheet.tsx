/*
 * Offers dates to jump to in the chat: fixed steps back, the very beginning, or a day typed into a
 * date field. Each choice ends in `onPick` with a `Date`; loading and scrolling are up to the
 * caller.
 */
import { useState } from "react"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Sheet } from "@/core/ui/kit.ts"
import { toDateInputValue } from "../../model/send-time.ts"

interface Props {
  open: boolean
  onClose: () => void
  /** A midnight of this device, or the epoch for the chat's beginning. */
  onPick: (date: Date) => void
}

const BACK: [label: string, days: number][] = [
  ["Неделю назад", 7],
  ["Месяц назад", 30],
  ["Год назад", 365],
]

function daysAgo(days: number): Date {
  const now = new Date()
  // The constructor carries days below 1 into earlier months: on 3 March of a common year, 7 days
  // back gives day -4, which is 24 February. Building from parts also keeps midnight local when
  // the clocks change in between.
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - days)
}

export function JumpToDateSheet({ open, onClose, onPick }: Props) {
  return (
    <Sheet open={open} title="Перейти к дате" onClose={onClose}>
      <Dates onPick={onPick} />
    </Sheet>
  )
}

function Dates({ onPick }: Pick<Props, "onPick">) {
  const today = toDateInputValue(new Date())
  const [day, setDay] = useState(today)
  // Both strings are year, month, day with leading zeros, so comparing them as text orders them as
  // dates: "2024-03-09" <= "2024-03-10". An emptied field fails the pattern and disables the
  // button.
  const isFull = /^\d{4}-\d\d-\d\d$/.test(day) && day <= today
  // The time part matters: a date alone would be parsed as midnight UTC, while `T00:00` without an
  // offset means midnight on this device.
  return (
    <form onSubmit={inPage(() => onPick(new Date(`${day}T00:00`)))}>
      <div className="list">
        {BACK.map(([label, days]) => (
          <Row key={days} icon="calendar" title={label} onClick={() => onPick(daysAgo(days))} />
        ))}
        <Row icon="arrowUp" title="В начало чата" onClick={() => onPick(new Date(0))} />
      </div>
      <div className="card">
        <Field label="День">
          <input
            className="input"
            type="date"
            value={day}
            max={today}
            onChange={(event) => setDay(event.target.value)}
          />
        </Field>
        <button type="submit" className="btn primary block" disabled={!isFull}>
          Перейти
        </button>
      </div>
    </form>
  )
}
