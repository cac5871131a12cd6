import { type RefObject, useLayoutEffect } from "react"
import { hearIn } from "../base/one-sound.ts"

const played = (element: HTMLElement) =>
  [...element.querySelectorAll<HTMLMediaElement>("audio, video")].filter(({ paused }) => !paused)

const playOn = (media: HTMLMediaElement[]) => {
  for (const one of media) void one.play().catch(() => {})
}

/** Takes the element out of the page; what it plays goes on. Returns what puts it back. */
function takeOut(element: HTMLElement): () => void {
  const place = document.createComment("")
  const playing = played(element)
  hearIn(element)
  element.replaceWith(place)
  // The browser pauses what leaves the page, though not at once.
  setTimeout(playOn, 0, playing)
  return () => place.replaceWith(element)
}

/**
 * For what lives on unseen. Behind the app lock that must not be in the page: hidden there, the browser's "save page"
 * would write it down, readable, and a frame would go on taking the keyboard.
 */
export function useOutOfPage(ref: RefObject<HTMLElement | null>, out: boolean): void {
  useLayoutEffect(() => (out && ref.current ? takeOut(ref.current) : undefined), [ref, out])
}
