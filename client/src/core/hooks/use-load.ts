import type { Repeated } from "@contract/common.ts"
import { type DependencyList, useCallback, useEffect, useRef, useState } from "react"
import { latest } from "../base/async.ts"
import { useRetry } from "../ui/use-retry.ts"
import { type ReloadEvents, useReloadOn } from "./use-reload-on.ts"

type Next<T> = T | ((old: T | undefined) => T)

export interface Load<T> {
  /** Stays while a newer answer is on its way or failed. */
  data: T | undefined
  error: Error | undefined
  loading: boolean
  reload: () => Promise<void>
  /** Changes the data in place, without a request. */
  setData: (next: Next<T>) => void
  /**
   * For an answer that brings the new state with it. One that came again tells what happened then, not how things stand:
   * the state is loaded, and what stood there before is gone if that fails. Whoever waits for it keeps the button busy.
   */
  take: (answer: object, next: Next<T>) => Promise<void>
}

interface LoadOptions<T> {
  /** Socket events that reload. */
  on?: ReloadEvents
  /**
   * Milliseconds from each answer to the next load: on a slow line, too, every load has the time it takes. It may depend
   * on the answer; undefined ends it.
   */
  every?: number | ((data: T | undefined) => number | undefined)
  /** Such a load falls due in a hidden tab too. Any other waits there until somebody looks. */
  evenHidden?: boolean
}

/** Loads when shown and when `deps` change; the answer of the latest run counts. */
export function useLoad<T>(
  load: (signal: AbortSignal) => Promise<T>,
  deps: DependencyList,
  { on = [], every, evenHidden = false }: LoadOptions<T> = {},
): Load<T> {
  const [state, setState] = useState<{ data?: T; error?: Error; loading: boolean }>({ loading: true })
  const begin = useRef(latest()).current
  /** The data are from before a change that a repeated answer tells of: if the new load fails, they must go. */
  const isPast = useRef(false)
  /** Ends the load that is under way. */
  const abort = useRef<AbortController>(undefined)
  const current = useRef(load)
  current.current = load

  const reload = useCallback(async () => {
    const isLatest = begin()
    abort.current?.abort()
    const run = new AbortController()
    abort.current = run
    setState((old) => ({ ...old, loading: true }))
    try {
      const data = await current.current(run.signal)
      if (!isLatest()) return
      isPast.current = false
      setState({ data, loading: false })
    } catch (error) {
      if (!isLatest()) return
      const isWrong = isPast.current
      setState((old) => ({ data: isWrong ? undefined : old.data, error: error as Error, loading: false }))
    } finally {
      if (isLatest()) abort.current = undefined
    }
  }, [begin])

  useEffect(() => {
    void reload()
    return () => {
      begin.stop()
      abort.current?.abort()
      abort.current = undefined
    }
  }, [reload, begin, ...deps])

  useRetry(state.error, reload)

  useReloadOn(on, reload)

  const wait = typeof every === "function" ? every(state.data) : every
  useEffect(() => {
    if (!wait || state.loading) return
    const due = () => (evenHidden || !document.hidden) && void reload()
    const timer = setTimeout(() => {
      document.addEventListener("visibilitychange", due)
      due()
    }, wait)
    return () => {
      clearTimeout(timer)
      document.removeEventListener("visibilitychange", due)
    }
  }, [wait, evenHidden, state, reload])

  const setData = useCallback(
    (next: Next<T>) => {
      setState((old) => ({ ...old, data: typeof next === "function" ? (next as (old?: T) => T)(old.data) : next }))
      // An answer asked for before this change would undo it.
      if (abort.current) void reload()
    },
    [reload],
  )

  const take = useCallback(
    async (answer: object, next: Next<T>) => {
      if (!(answer as Repeated).repeated) return setData(next)
      isPast.current = true
      await reload()
    },
    [reload, setData],
  )

  return { data: state.data, error: state.error, loading: state.loading, reload, setData, take }
}
