import { isNative } from "../base/platform.ts"
import { listen } from "../base/window-events.ts"
import { isScreenFree, whenScreenFree } from "../ui/overlays.ts"
import { awaitPause, isTooSoon } from "../ui/too-soon.ts"
import { isLocked } from "../ui/use-locked.ts"

/** A chat that an address from outside has opened, until the person presses something. */
let unasked: number | null = null
const watchers = new Set<() => void>()

/** Any web page can lead here: who wrote in the chat must not learn from that alone that the person was on it. */
export function openedFromOutside(chatId: number): void {
  awaitPause()
  unasked = chatId
  const onPress = () => {
    if (isTooSoon() || isLocked()) return
    window.removeEventListener("pointerdown", onPress, true)
    window.removeEventListener("keydown", onPress, true)
    if (unasked !== chatId) return
    unasked = null
    tellWatchers()
  }
  window.addEventListener("pointerdown", onPress, true)
  window.addEventListener("keydown", onPress, true)
}

const tellWatchers = () => {
  for (const look of watchers) look()
}

let uncovering = () => {}

/** Whether the person can see what comes into the open chat: it goes on behind the app lock, and below a call. */
export function isLookingAt(chatId: number): boolean {
  uncovering()
  const isFree = isScreenFree()
  if (!isFree) uncovering = whenScreenFree(tellWatchers, 500)
  return isFree && (isNative || document.hasFocus()) && unasked !== chatId
}

/** Calls back whenever the person may have begun to look. Returns the undo. */
export function onLook(look: () => void): () => void {
  watchers.add(look)
  document.addEventListener("visibilitychange", look)
  window.addEventListener("focus", look)
  const stop = listen("vm:unlocked", look)
  return () => {
    watchers.delete(look)
    document.removeEventListener("visibilitychange", look)
    window.removeEventListener("focus", look)
    stop()
  }
}
