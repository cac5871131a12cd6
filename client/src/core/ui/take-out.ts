import { type RefObject, useLayoutEffect } from "react"
import { hearIn, silence } from "../base/one-sound.ts"

/** The browser pauses what has left the page, a moment later. */
const LEAVING_MS = 1000

/** What is hidden, such as the chat list below an open chat, has a place to tell or to take only while it is laid out. */
function withHidden<T>(element: HTMLElement, job: () => T): T {
  const hidden = [...element.querySelectorAll<HTMLElement>("[style*='display: none']")]
  const styles = hidden.map(({ style }) => style.cssText)
  for (const { style } of hidden) style.removeProperty("display")
  try {
    return job()
  } finally {
    for (const [i, { style }] of hidden.entries()) style.cssText = styles[i]!
  }
}

/** Takes the element out of the page. Its cameras and moving previews go on, and fall silent. Returns what puts it back. */
function takeOut(element: HTMLElement): () => void {
  const place = document.createComment("")
  silence(undefined, element)
  hearIn(element)
  const signal = AbortSignal.timeout(LEAVING_MS)
  for (const media of element.querySelectorAll<HTMLMediaElement>("audio, video")) {
    const goOn = () => void media.play().catch(() => {})
    if (!media.paused && (media.srcObject || media.loop)) media.addEventListener("pause", goOn, { once: true, signal })
  }
  // Out of the page, whatever was scrolled goes back to its beginning.
  const scrolled = withHidden(element, () =>
    [element, ...element.querySelectorAll("*")]
      .map((box) => ({ box, top: box.scrollTop, left: box.scrollLeft }))
      .filter(({ top, left }) => top || left),
  )
  element.replaceWith(place)
  return () => {
    place.replaceWith(element)
    withHidden(element, () => {
      for (const { box, ...to } of scrolled) box.scrollTo({ ...to, behavior: "instant" })
    })
  }
}

/**
 * For what lives on unseen. Behind the app lock that must not be in the page: hidden there, the browser's "save page"
 * would write it down, readable, and a frame would go on taking the keyboard.
 */
export function useOutOfPage(ref: RefObject<HTMLElement | null>, out: boolean): void {
  useLayoutEffect(() => (out && ref.current ? takeOut(ref.current) : undefined), [ref, out])
}
