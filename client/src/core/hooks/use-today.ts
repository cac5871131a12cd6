import { useSyncExternalStore } from "react"
import { startOfToday } from "../base/dates.ts"

/** A sleeping device holds timers up, and nothing tells of another time zone: it is looked so often. */
const LOOK_MS = 60_000

const watchers = new Set<() => void>()
let timer: ReturnType<typeof setTimeout> | undefined

function plan() {
  clearTimeout(timer)
  const midnight = new Date().setHours(24, 0, 0, 0)
  timer = setTimeout(look, Math.min(midnight - Date.now(), LOOK_MS))
}

function look() {
  for (const watcher of [...watchers]) watcher()
  plan()
}

function watch(watcher: () => void): () => void {
  if (watchers.size === 0) {
    document.addEventListener("visibilitychange", look)
    plan()
  }
  watchers.add(watcher)
  return () => {
    watchers.delete(watcher)
    if (watchers.size > 0) return
    document.removeEventListener("visibilitychange", look)
    clearTimeout(timer)
  }
}

/**
 * Draws the component anew when the day or the time zone changes: "сегодня" is another day then. The shell does so for
 * all that it draws; what is `memo` and names days needs it too.
 */
export const useToday = (): number => useSyncExternalStore(watch, startOfToday)
