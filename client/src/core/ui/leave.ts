import { type RefObject, useLayoutEffect } from "react"

const STYLES = ["background", "borderRadius", "boxShadow"] as const

function ghost(source: HTMLElement, zIndex: string): HTMLElement | null {
  const { left, top, width, height } = source.getBoundingClientRect()
  if (!width) return null
  const copy = document.createElement("div")
  const style = getComputedStyle(source)
  for (const name of STYLES) copy.style[name] = style[name]
  Object.assign(copy.style, { position: "fixed", zIndex, pointerEvents: "none" })
  Object.assign(copy.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` })
  copy.setAttribute("aria-hidden", "true")
  return copy
}

/**
 * Lets the box glide away after it closed, as an empty copy: its content is gone at once, and nothing that looks for an
 * open overlay finds it.
 */
export function useLeave(box: RefObject<HTMLElement | null>, glide: Keyframe): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the way out is chosen once
  useLayoutEffect(() => {
    const element = box.current
    return () => {
      const backdrop = element?.parentElement
      if (!element || !backdrop || matchMedia("(prefers-reduced-motion: reduce)").matches) return
      const { zIndex } = getComputedStyle(backdrop)
      const [shade, body] = [ghost(backdrop, zIndex), ghost(element, zIndex)]
      queueMicrotask(() => {
        if (!shade || !body || element.isConnected) return
        document.body.append(shade, body)
        const timing = { duration: 170, easing: "ease-in", fill: "forwards" } as const
        shade.animate({ opacity: 0 }, timing)
        body.animate([{}, glide], timing).onfinish = () => {
          shade.remove()
          body.remove()
        }
      })
    }
  }, [])
}
