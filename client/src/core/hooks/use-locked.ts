import { useSyncExternalStore } from "react"

const isLocked = () => document.body.classList.contains("vm-locked")

function watch(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.body, { attributeFilter: ["class"] })
  return () => observer.disconnect()
}

/** Whether the app lock stands before everything but the call. */
export const useLocked = (): boolean => useSyncExternalStore(watch, isLocked)
