import { isNative, runtimePlatform } from "../base/platform.ts"
import { isLocked } from "./use-locked.ts"

const iosShell = isNative && runtimePlatform === "ios"

/** The stacking order: higher covers lower. The same numbers go to `useDismiss`. */
export const LEVELS = {
  /** Screens of the app itself, such as the open chat on a phone. */
  screen: 0,
  case: 35,
  sheet: 40,
  menu: 50,
  viewer: iosShell ? 88 : 60,
  webapp: 65,
  /** A sheet over a full-window viewer. */
  overViewer: iosShell ? 92 : 70,
  call: 80,
  /** The photo editor and the round-video recorder. */
  editor: 85,
  tour: 93,
  popad: 94,
  /** A sheet over a call screen. */
  overCall: 95,
  toast: 96,
  live: 900,
} as const

/** Each full-window overlay carries one of these classes on its outermost element. Its z-index comes from base.css. */
export const OVERLAY_SELECTORS = [
  ".sheet-backdrop",
  ".lightbox",
  ".ped",
  ".vrec",
  ".webapp",
  ".call-overlay",
  ".live-screen",
  ".msg-menu",
  ".popad-backdrop",
  ".tour",
  ".case-screen",
]

const ANY_OVERLAY = OVERLAY_SELECTORS.join()

/**
 * The level for something that opens now: its own, or that of the highest overlay filling the window, under which it
 * could not be seen. A call in a small picture counts as no such overlay.
 */
export function levelAbove(own: number): number {
  let level = own
  for (const overlay of document.querySelectorAll<HTMLElement>(ANY_OVERLAY)) {
    const full = overlay.offsetWidth > innerWidth * 0.9 && overlay.offsetHeight > innerHeight * 0.9
    if (full) level = Math.max(level, Number(getComputedStyle(overlay).zIndex) || 0)
  }
  return level
}

/** Behind the app lock overlays are open that the page doesn't hold. */
export const isScreenFree = (): boolean =>
  document.visibilityState === "visible" && !isLocked() && !document.querySelector(ANY_OVERLAY)

/** Runs the function once, as soon as the page is seen and no overlay is open. Returns what cancels the wait. */
export function whenScreenFree(run: () => void, everyMs = 2000): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const check = () => {
    if (isScreenFree()) run()
    else timer = setTimeout(check, everyMs)
  }
  check()
  return () => clearTimeout(timer)
}
