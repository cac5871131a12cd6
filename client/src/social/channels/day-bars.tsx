/*
 * Draws the last fourteen UTC days, today at the right, matching points by their "YYYY-MM-DD" key.
 */
import css from "./channels.module.css"

const DAY_MS = 24 * 3600_000
const DAYS = 14

interface Props {
  points: { day: string; n: number }[]
}

/** One bar a day; an empty day keeps a stub. */
export function DayBars({ points }: Props) {
  const counts = new Map(points.map(({ day, n }) => [day, Number(n) || 0]))
  const shown = Array.from({ length: DAYS }, (_, index) => {
    const day = new Date(Date.now() - (DAYS - 1 - index) * DAY_MS).toISOString().slice(0, 10)
    return { day, n: counts.get(day) ?? 0 }
  })
  // At least 1, so an all-zero period doesn't divide by zero. With a maximum of 12, a day of 3
  // gets 25%.
  const most = Math.max(1, ...shown.map(({ n }) => n))
  return (
    <div className={css.bars}>
      {shown.map(({ day, n }) => (
        <i key={day} title={`${day}: ${n}`} style={{ height: `${Math.max(3, (n / most) * 100)}%` }} />
      ))}
    </div>
  )
}
