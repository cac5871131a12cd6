import { useCallback, useEffect, useRef, useState } from "react"
import { latest } from "../base/async.ts"
import { useRetry } from "../ui/use-retry.ts"
import { type ReloadEvents, useReloadOn } from "./use-reload-on.ts"

export interface Page<T, C> {
  items: T[]
  /** Where the next page begins; null after the last one. */
  next: C | null
}

/** A list that grows by pages: no item twice, no page of an earlier `key`. `on`: socket events that begin it anew. */
export function usePages<T extends { id: number | string }, C = number>(
  loadPage: (cursor: C | null) => Promise<Page<T, C>>,
  key: unknown,
  { on = [] }: { on?: ReloadEvents } = {},
) {
  const [state, setState] = useState<{ items: T[]; next: C | null; error?: Error; loading: boolean }>({
    items: [],
    next: null,
    loading: true,
  })
  const begin = useRef(latest()).current
  const busy = useRef(false)
  const next = useRef<C | null>(null)
  /** The page of the last request, for a new try. */
  const asked = useRef<C | null>(null)
  const current = useRef(loadPage)
  current.current = loadPage

  const load = useCallback(
    async (cursor: C | null) => {
      const isLatest = begin()
      busy.current = true
      asked.current = cursor
      setState((old) => ({ ...old, error: undefined, loading: true }))
      try {
        const page = await current.current(cursor)
        if (!isLatest()) return
        next.current = page.next
        setState((old) => {
          const known = new Set(cursor === null ? [] : old.items.map((item) => item.id))
          const added = page.items.filter((item) => !known.has(item.id) && known.add(item.id))
          return { items: cursor === null ? added : [...old.items, ...added], next: page.next, loading: false }
        })
      } catch (error) {
        if (isLatest()) setState((old) => ({ ...old, error: error as Error, loading: false }))
      } finally {
        if (isLatest()) busy.current = false
      }
    },
    [begin],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key means another list
  useEffect(() => {
    setState({ items: [], next: null, loading: true })
    void load(null)
    return () => begin.stop()
  }, [load, begin, key])

  const more = useCallback(async () => {
    if (!busy.current && next.current !== null) await load(next.current)
  }, [load])
  const reload = useCallback(() => load(null), [load])
  useReloadOn(on, reload)
  useRetry(
    state.error,
    useCallback(() => load(asked.current), [load]),
  )
  const setItems = useCallback(
    (change: (items: T[]) => T[]) => setState((old) => ({ ...old, items: change(old.items) })),
    [],
  )
  return {
    items: state.items,
    error: state.error,
    loading: state.loading,
    hasMore: state.next !== null,
    more,
    reload,
    setItems,
  }
}
