import { type HTMLAttributes, useLayoutEffect, useRef, useState } from "react"

/**
 * A screen that lies over another one, which is inert meanwhile: the keyboard's focus comes along, and goes back to where
 * it was.
 */
export function Visit(props: HTMLAttributes<HTMLDivElement>) {
  const box = useRef<HTMLDivElement>(null)
  const [before] = useState(() => document.activeElement)
  useLayoutEffect(() => {
    const own = box.current
    if (!own?.contains(document.activeElement)) own?.focus({ preventScroll: true })
    return () => {
      // Only then can what lies below take it again.
      queueMicrotask(() => {
        if (document.activeElement === document.body) (before as HTMLElement | null)?.focus({ preventScroll: true })
      })
    }
  }, [before])
  return <div {...props} ref={box} tabIndex={-1} />
}
