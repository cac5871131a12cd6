/** Milliseconds. */
export const MINUTE = 60_000
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/** "YYYY-MM-DD HH:MM:SS" in UTC, the form in which times go out. */
export const serverTime = (ms: number): string => isoTime(ms).slice(0, 19).replace("T", " ")
/** Milliseconds of a `serverTime`. */
export const timeMs = (time: string): number => Date.parse(`${time.replace(" ", "T")}Z`)
/** "YYYY-MM-DDTHH:MM:SS.mmmZ", which some of the families send. */
export const isoTime = (ms: number): string => new Date(ms).toISOString()

export interface Clock {
  /** Milliseconds. Runs ahead of the machine's time after a test has moved it. */
  now(): number
  /** `serverTime` of now, or of so many milliseconds later. */
  stamp(later?: number): string
  /** So much after `until`, or after now when that is over: what is paid for longer. */
  longer(until: string | null | undefined, ms: number): string
  advance(ms: number): void
  /** Runs the job every second and after each move of the clock: it looks for what has fallen due. */
  everySecond(job: () => void): void
  /** Runs the job once when the time has passed; returns what calls it off. For what may be lost in a restart. */
  after(ms: number, job: () => void): () => void
  stop(): void
}

export function createClock(): Clock {
  let ahead = 0
  const jobs: (() => void)[] = []
  const waiting = new Map<() => void, { at: number; timer: NodeJS.Timeout }>()
  const run = (job: () => void) => {
    try {
      job()
    } catch (error) {
      console.error("[clock]", error)
    }
  }
  const timer = setInterval(() => jobs.forEach(run), 1000)
  const now = () => Date.now() + ahead
  return {
    now,
    stamp: (later = 0) => serverTime(now() + later),
    longer: (until, ms) => serverTime(Math.max(now(), until ? timeMs(until) : 0) + ms),
    advance(ms) {
      ahead += ms
      for (const [job, { at }] of waiting) if (at <= now()) job()
      jobs.forEach(run)
    },
    everySecond: (job) => void jobs.push(job),
    after(ms, job) {
      const callOff = () => {
        clearTimeout(waiting.get(due)?.timer)
        return waiting.delete(due)
      }
      const due = () => void (callOff() && run(job))
      waiting.set(due, { at: now() + ms, timer: setTimeout(due, ms) })
      return callOff
    },
    stop() {
      clearInterval(timer)
      for (const { timer } of waiting.values()) clearTimeout(timer)
    },
  }
}
