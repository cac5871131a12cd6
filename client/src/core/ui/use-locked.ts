import { createContext, useSyncExternalStore } from "react"

/** Whether the app lock stands before everything but the call. */
export const isLocked = () => document.body.classList.contains("vm-locked")

/** True within layers that stay above the app lock. */
export const OverLock = createContext(false)

function watch(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.body, { attributeFilter: ["class"] })
  return () => observer.disconnect()
}

export const useLocked = (): boolean => useSyncExternalStore(watch, isLocked)
