import { useEffect, useState } from "react"
import { isNative } from "../base/platform.ts"

const SETTLE_MS = 1000
const PRESSES = ["pointerdown", "keydown"]

/**
 * Tells whether the window has had the focus for a second without a press. What is pressed earlier was often meant for
 * something else: a foreign page can lay a small window over this one that closes under the first press of a double
 * click, or lead its own tab here while the person goes on pressing.
 */
export function watchSettled(tell: (settled: boolean) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let settled = false
  const set = (now: boolean) => {
    settled = now
    tell(now)
  }
  const wait = () => {
    clearTimeout(timer)
    if (!settled && (isNative || document.hasFocus())) timer = setTimeout(set, SETTLE_MS, true)
  }
  const leave = () => {
    clearTimeout(timer)
    set(false)
  }
  wait()
  window.addEventListener("focus", wait)
  window.addEventListener("blur", leave)
  for (const press of PRESSES) window.addEventListener(press, wait, true)
  return () => {
    clearTimeout(timer)
    window.removeEventListener("focus", wait)
    window.removeEventListener("blur", leave)
    for (const press of PRESSES) window.removeEventListener(press, wait, true)
  }
}

/** For the buttons of whatever an address from outside can open: disabled until this is true. */
export function useSettled(isNeeded = true): boolean {
  const [settled, setSettled] = useState(false)
  useEffect(() => (isNeeded ? watchSettled(setSettled) : undefined), [isNeeded])
  return settled || !isNeeded
}
