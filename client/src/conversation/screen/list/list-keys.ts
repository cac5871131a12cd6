import type { KeyboardEvent } from "react"

const BUBBLES = "[id^=msg-] > [tabindex]"

/** Without a mouse: the arrows go from message to message, Enter opens the menu of the one that has the focus. */
export function onListKey(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: box } = event
  const at = event.target as HTMLElement
  const isBubble = at.matches(BUBBLES)
  if (isBubble && key === "Enter") {
    event.preventDefault()
    at.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }))
  }
  // After a click the arrows scroll.
  if (!["ArrowUp", "ArrowDown"].includes(key) || !(isBubble || (at === box && box.matches(":focus-visible")))) return
  event.preventDefault()
  const bubbles = [...box.querySelectorAll<HTMLElement>(BUBBLES)]
  const next = isBubble ? bubbles[bubbles.indexOf(at) + (key === "ArrowUp" ? -1 : 1)] : bubbles.at(-1)
  next?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: "nearest" })
}
