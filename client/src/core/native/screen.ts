/*
 * Controls the phone's screen: screenshots, status bar and orientation. The status bar depends on
 * two inputs, the theme and the disguise, kept as module state; each setter stores its own and
 * `paintStatusBar` derives the look from both. Orientation goes to the Android plugin where there
 * is one and otherwise to the browser's own API.
 */
import { isAndroidNative, isNative } from "../base/platform.ts"
import { ask, plugin, tell } from "./plugin.ts"

type Orientation = "landscape" | "portrait" | "any"

const secure = () => plugin<{ set(state: { on: boolean }): Promise<void> }>("ScreenSecure", "android")
const orientation = () =>
  plugin<{ lock(to: { orientation: Orientation }): Promise<void> }>("GameOrientation", "android")
const statusBar = () =>
  plugin<{
    setStyle(style: { style: "LIGHT" | "DARK" }): Promise<void>
    setBackgroundColor(background: { color: string }): Promise<void>
  }>("StatusBar")

export const canBlockScreenshots = (): boolean => secure() !== null

/** Returns whether it was applied. */
export async function setScreenshotsAllowed(allowed: boolean): Promise<boolean> {
  const handle = secure()
  // The plugin's switch turns blocking on, hence the negation: allowing screenshots sends `on:
  // false`.
  return handle ? ask(() => handle.set({ on: !allowed }).then(() => true), false) : false
}

let isLight = false
let isDisguised = false

export function setStatusBarStyle(light: boolean): Promise<void> {
  isLight = light
  return paintStatusBar()
}

/** A disguise is dark, and the app behind it doesn't show through by its theme. */
export function setStatusBarDisguised(disguised: boolean): Promise<void> {
  isDisguised = disguised
  return paintStatusBar()
}

async function paintStatusBar(): Promise<void> {
  const bar = statusBar()
  if (!bar) return
  // With a light theme and a disguise this is false, so the bar is dark. Once the disguise ends,
  // the stored theme makes it light again without being set anew.
  const light = isLight && !isDisguised
  // Each call has its own `tell`, so a failing style doesn't keep the colour from being set, or
  // the reverse.
  await Promise.all([
    tell(() => bar.setStyle({ style: light ? "LIGHT" : "DARK" })),
    isAndroidNative && tell(() => bar.setBackgroundColor({ color: light ? "#ffffff" : "#070a08" })),
  ])
}

/** True when the screen is locked to that orientation. A browser can only turn a full-screen page. */
export async function lockOrientation(to: Orientation): Promise<boolean> {
  const handle = orientation()
  if (handle) return ask(() => handle.lock({ orientation: to }).then(() => true), false)
  if (isNative || to === "any") return false

  const turn = screen.orientation as ScreenOrientation & { lock?(to: string): Promise<void> }
  return ask(async () => {
    if (to === "landscape") {
      // Full screen has to come before the lock; if it is refused, the error ends the attempt and
      // `ask` answers false.
      if (!document.fullscreenElement && document.fullscreenEnabled)
        await document.documentElement.requestFullscreen({ navigationUI: "hide" })
      await turn?.lock?.("landscape")
      return true
    }
    // In a browser "portrait" means letting go: the lock is released and full screen left, so the
    // answer is false.
    turn?.unlock?.()
    if (document.fullscreenElement) await document.exitFullscreen()
    return false
  }, false)
}
