export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason)
    const stop = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", stop)
      resolve()
    }, ms)
    signal?.addEventListener("abort", stop, { once: true })
  })
}

/** Fails with the message "timeout" when the promise takes longer; the work itself goes on. */
export function withTimeout<T>(promise: Promise<T>, ms: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error("timeout")), ms)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

/** A queue: each job starts after the one before it has ended, whether that one succeeded or failed. */
export function runSerial(): <T>(job: () => T | Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return (job) => {
    const run = last.then(job, job)
    last = run.catch(() => {})
    return run
  }
}

/** A queue: so many jobs run side by side, and each of the others starts after one has ended. */
export function runFew(atOnce: number): <T>(job: () => Promise<T>) => Promise<T> {
  const waiting: (() => void)[] = []
  let unfinished = 0
  return async (job) => {
    if (unfinished++ >= atOnce) await new Promise<void>((begin) => waiting.push(begin))
    try {
      return await job()
    } finally {
      unfinished--
      waiting.shift()?.()
    }
  }
}

/** `const isLatest = begin()`: after an await it tells whether a newer run has begun or `begin.stop()` was called. */
export function latest(): (() => () => boolean) & { stop: () => void } {
  let run = 0
  const begin = () => {
    const mine = ++run
    return () => mine === run
  }
  return Object.assign(begin, { stop: () => void run++ })
}

/** Runs the job while no other tab holds the lock; without lock support, at once. */
export function withLock<T>(name: string, job: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks
  return locks ? (locks.request(name, job) as Promise<T>) : job()
}
