/*
 * Keeps two lists of game ids in the device's storage, favourites and recently played, and redraws
 * the components that show them. Each change writes the whole list and then calls the subscribers;
 * useGameLists is one while mounted, and reads both lists again on each render.
 */
import { useEffect, useReducer } from "react"
import { readJson, writeKey } from "@/core/base/storage.ts"

const FAVOURITES = "cs-favs"
const RECENT = "vc-recent"
const MOST_RECENT = 12

// The device's, whoever is signed in: no wipe of an account takes them.
const subscribers = new Set<() => void>()

function read(key: string): string[] {
  const list = readJson<unknown>(key)
  return Array.isArray(list) ? list : []
}

function write(key: string, ids: string[]) {
  writeKey(key, JSON.stringify(ids))
  for (const tell of subscribers) tell()
}

export function toggleFavourite(id: string) {
  const ids = read(FAVOURITES)
  write(FAVOURITES, ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id])
}

/** The game is being played. */
export function pushRecent(id: string) {
  // An id played again moves to the front instead of appearing twice; a thirteenth drops off.
  write(RECENT, [id, ...read(RECENT).filter((other) => other !== id)].slice(0, MOST_RECENT))
}

export function useGameLists(): [favourites: string[], recent: string[]] {
  const [, redraw] = useReducer((n: number) => n + 1, 0)
  useEffect(() => {
    subscribers.add(redraw)
    return () => void subscribers.delete(redraw)
  }, [])
  return [read(FAVOURITES), read(RECENT)]
}
