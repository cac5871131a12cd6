export interface StatusLevel {
  id: string
  name: string
  /** The monthly turnover from which the level holds. */
  min: number
  picture: string
  color: string
  /** Percent of each week; announced, not paid yet. */
  cashback: number
}

const level = (id: string, name: string, min: number, color: string, cashback: number): StatusLevel => ({
  id,
  name,
  min,
  color,
  cashback,
  picture: `/casino/status/${id}.jpg`,
})

export const STATUS_LEVELS = [
  level("lizard", "Ящерица", 0, "#4fd17a", 3),
  level("reptile", "Рептилия", 100, "#2ec4b6", 4),
  level("croc", "Крокодил", 1000, "#d08b4c", 5),
  level("trex", "Тираннозавр", 10_000, "#c9ced8", 6),
  level("megalodon", "Мегалодон", 30_000, "#4f8cff", 8),
  level("vellomirk", "Велломирк", 50_000, "#b48cff", 10),
]
export const TOP_LEVEL = STATUS_LEVELS.at(-1)!

export function statusIndexOf(turnover: number): number {
  const above = STATUS_LEVELS.findIndex(({ min }, index) => index > 0 && !(turnover >= min))
  return above < 0 ? STATUS_LEVELS.length - 1 : above - 1
}

export interface StatusProgress {
  index: number
  current: StatusLevel
  /** Null at the top. */
  next: StatusLevel | null
  /** Of the way to the next one, 0 to 1. */
  share: number
  left: number
  turnover: number
}

/** Of a share from 0 to 1, in whole percent. 0.29 × 100 is a little less than 29. */
export const wholePercent = (share: number) => Math.floor(share * 100 + 1e-9)

const within = (share: number) => Math.min(1, Math.max(0, share))

export function statusOf(amount: unknown): StatusProgress {
  const turnover = Number(amount) || 0
  const index = statusIndexOf(turnover)
  const current = STATUS_LEVELS[index]!
  const next = STATUS_LEVELS[index + 1] ?? null
  const share = next ? within((turnover - current.min) / (next.min - current.min)) : 1
  return { index, current, next, share, left: next ? Math.max(0, next.min - turnover) : 0, turnover }
}

/** How far a turnover has come from the level below to this one. */
export function levelShare(index: number, turnover: number): number {
  const { min } = STATUS_LEVELS[index]!
  const from = STATUS_LEVELS[index - 1]?.min ?? 0
  return turnover >= min ? 1 : within((turnover - from) / (min - from))
}
