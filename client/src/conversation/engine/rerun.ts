/** One run at a time. Whoever asks while one is under way gets the outcome of another run after it. The job must not fail. */
export function rerun<T>(job: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | null = null
  let again = false
  const run = async () => {
    let result: T
    do {
      again = false
      result = await job()
    } while (again)
    running = null
    return result
  }
  return () => {
    if (running) again = true
    else running = run()
    return running
  }
}
