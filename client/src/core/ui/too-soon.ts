import { isNative } from "../base/platform.ts"
import { listen } from "../base/window-events.ts"
import { isLocked } from "./use-locked.ts"

/** What carries it takes no press before the person has paused. By the style sheet its buttons let the pointer through. */
const MARK = "data-too-soon"
const PAUSE_MS = 500
const PAGE_PAUSE_MS = 1000

const page = globalThis.document?.body
const pauses = new WeakMap<Element, ReturnType<typeof setTimeout>>()

/** The field that somebody has begun to write in meanwhile: there Enter is meant. */
let written: EventTarget | null = null

const isSeen = () => !isLocked() && (isNative || document.hasFocus())

function hold(box: Element): void {
  const end = () => {
    if (box === page && !isSeen()) return
    box.removeAttribute(MARK)
    // It would hold the whole chat that it stood in.
    written = null
  }
  box.setAttribute(MARK, "")
  clearTimeout(pauses.get(box))
  pauses.set(box, setTimeout(end, box === page ? PAGE_PAUSE_MS : PAUSE_MS))
}

/**
 * The `ref` of whatever appears by itself: a call's buttons, a banner, or any part of a sheet or question. The press that
 * falls on it at once was meant for what stood there before.
 */
export function unasked(part: HTMLElement | null): void {
  if (part) hold(part.closest(".sheet-backdrop") ?? part)
}

/**
 * For what a stranger can bring about, such as an address that leads here: they may have somebody press quickly all the
 * while, or lay a small window over this one that closes under the first press.
 */
export function awaitPause(): void {
  written = null
  hold(page)
}

export const isTooSoon = () => page.hasAttribute(MARK)

const isPress = ({ key, target }: KeyboardEvent) =>
  key === "Escape" ||
  (key === "Enter" && target !== written) ||
  (key === " " && !(target as Element).closest("input, textarea"))

function onPress(event: Event): void {
  // The iPhone's way back presses buttons by itself.
  if (!event.isTrusted || (event instanceof KeyboardEvent && !isPress(event))) return
  const boxes = [...document.querySelectorAll(`[${MARK}]:not(.vm-locked)`)]
  const held = boxes.filter((box) => box.contains(event.target as Node))
  if (held.length === 0) return
  event.preventDefault()
  event.stopImmediatePropagation()
  held.forEach(hold)
}

if (page) {
  addEventListener("click", onPress, true)
  addEventListener("keydown", onPress, true)
  const onInput = ({ target }: Event) => {
    if (isTooSoon()) written = target
  }
  addEventListener("input", onInput, true)
  // What lay below another window or the app lock is seen only now.
  const onSight = () => isTooSoon() && awaitPause()
  addEventListener("focus", onSight)
  listen("vm:unlocked", onSight)
}
