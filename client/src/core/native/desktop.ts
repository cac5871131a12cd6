import { useEffect } from "react"
import { desktopBridge } from "../base/platform.ts"

// After a system dialog the shell's window no longer takes the keyboard until it is told to.
if (desktopBridge?.refocus) {
  const refocusAfter =
    <A extends unknown[], R>(dialog: (...args: A) => R) =>
    (...args: A): R => {
      try {
        return dialog(...args)
      } finally {
        setTimeout(() => desktopBridge?.refocus?.())
      }
    }
  window.alert = refocusAfter(window.alert.bind(window))
  window.confirm = refocusAfter(window.confirm.bind(window))
}

/** The shell guards its window's frame while the calling screen is shown. */
export function useFrameGuard(on = true): void {
  useEffect(() => {
    if (!on) return
    desktopBridge?.frameGuard?.(true)
    return () => desktopBridge?.frameGuard?.(false)
  }, [on])
}
