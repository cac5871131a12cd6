import { isNative } from "../base/platform.ts"

/**
 * What carries it takes no press before the person has paused for so many milliseconds. By the style sheet its buttons
 * let the pointer through.
 */
const MARK = "data-too-soon"

const page = globalThis.document?.documentElement
const pauses = new WeakMap<Element, ReturnType<typeof setTimeout>>()

function hold(box: Element, ms: number): void {
  const end = () => {
    // Below another window the pause hasn't begun.
    if (box !== page || isNative || document.hasFocus()) box.removeAttribute(MARK)
  }
  box.setAttribute(MARK, String(ms))
  clearTimeout(pauses.get(box))
  pauses.set(box, setTimeout(end, ms))
}

const holdAgain = (box: Element) => hold(box, Number(box.getAttribute(MARK)))

/**
 * The `ref` of whatever appears by itself: a call's buttons, a banner, or any part of a sheet or question. The press that
 * falls on it at once was meant for what stood there before.
 */
export function unasked(part: HTMLElement | null): void {
  if (part) hold(part.closest(".sheet-backdrop") ?? part, 500)
}

/**
 * An address from outside has led here. Any web page can do that to somebody who goes on pressing, or lay a small window
 * over this one that closes under the first press.
 */
export const ledHere = () => hold(page, 1000)

export const isTooSoon = () => page.hasAttribute(MARK)

const isPress = ({ key, target }: KeyboardEvent) =>
  key === "Enter" || key === "Escape" || (key === " " && !(target as Element).closest("input, textarea"))

function onPress(event: Event): void {
  // The iPhone's way back presses buttons by itself.
  if (!event.isTrusted || (event instanceof KeyboardEvent && !isPress(event))) return
  const held = [...document.querySelectorAll(`[${MARK}]`)].filter((box) => box.contains(event.target as Node))
  if (held.length === 0) return
  event.preventDefault()
  event.stopImmediatePropagation()
  held.forEach(holdAgain)
}

if (page) {
  addEventListener("click", onPress, true)
  addEventListener("keydown", onPress, true)
  addEventListener("focus", () => isTooSoon() && holdAgain(page))
}
