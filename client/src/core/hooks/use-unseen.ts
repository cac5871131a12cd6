import { useSyncExternalStore } from "react"

/** Behind the app lock, or under a call. */
export const isCovered = () => /\bvm-(locked|in-call)\b/.test(document.body.className)

/** The same, or in a tab that isn't looked at. */
export const isUnseen = () => document.hidden || isCovered()

function watch(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.body, { attributeFilter: ["class"] })
  document.addEventListener("visibilitychange", onChange)
  return () => {
    observer.disconnect()
    document.removeEventListener("visibilitychange", onChange)
  }
}

/** Whether the page is out of the person's sight: what goes on by itself waits. */
export const useUnseen = (): boolean => useSyncExternalStore(watch, isUnseen)
