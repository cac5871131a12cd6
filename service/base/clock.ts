/** "YYYY-MM-DD HH:MM:SS" in UTC, the form in which times go out. */
export function serverTime(ms: number): string {
  return new Date(ms).toISOString().slice(0, 19).replace("T", " ")
}

export interface Clock {
  /** Milliseconds. Runs ahead of the machine's time after a test has moved it. */
  now(): number
  /** `serverTime` of now. */
  stamp(): string
  advance(ms: number): void
  /** Runs the job every second and after each move of the clock: it looks for what has fallen due. */
  everySecond(job: () => void): void
  stop(): void
}

export function createClock(): Clock {
  let ahead = 0
  const jobs: (() => void)[] = []
  const run = () => {
    for (const job of jobs) {
      try {
        job()
      } catch (error) {
        console.error("[clock]", error)
      }
    }
  }
  const timer = setInterval(run, 1000)
  const now = () => Date.now() + ahead
  return {
    now,
    stamp: () => serverTime(now()),
    advance(ms) {
      ahead += ms
      run()
    },
    everySecond: (job) => void jobs.push(job),
    stop: () => clearInterval(timer),
  }
}
