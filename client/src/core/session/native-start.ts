/*
 * Connects the page to the phone shell at start. Network, back button and app state are passed on
 * as window events, while the keyboard becomes a CSS variable and a class on the root element.
 * Links take one path, whether they launched the app or came later: an inviter is kept, then an
 * internal route is delivered. The listeners are awaited one after another, so a registration that
 * fails keeps the later ones from being made.
 */
import { registerPlugin } from "@capacitor/core"
import { isAndroidNative, runtimePlatform } from "../base/platform.ts"
import { readKey, writeKey } from "../base/storage.ts"
import { raise } from "../base/window-events.ts"
import { deliverRoute, fromOutside, internalRoute } from "../links/routes.ts"
import { onCallSessionEvent, restoreSpeaker } from "../native/call-session.ts"
import { installIosEdgeBack } from "../native/edge-back.ts"
import { ask, type PluginEvents, plugin, tell } from "../native/plugin.ts"
import { lockOrientation, setScreenshotsAllowed, setStatusBarStyle } from "../native/screen.ts"
import { getLockConfig } from "../vault/lock-config.ts"

interface AppPlugin extends PluginEvents {
  minimizeApp(): Promise<void>
  exitApp(): Promise<void>
  getLaunchUrl(): Promise<{ url?: string } | undefined>
}

/** The phone often reports one change of network several times. */
function passNetworkChanges(): void {
  let last = { key: "", at: 0 }
  onCallSessionEvent("network", (change) => {
    const key = `${change.type}/${change.vpn}`
    const at = Date.now()
    // Only a repeat of the last state is dropped: wifi, none and wifi within 700 ms all pass. A
    // dropped repeat doesn't move the time, so of equal reports at 0, 400 and 800 ms the third
    // passes again.
    if (key === last.key && at - last.at < 700) return
    last = { key, at }
    raise("vm:net-changed", change)
    if (change.type !== "none") raise("vm:net-kick", change)
  })
}

function inviterIn(link: string): string | undefined {
  // In the second form ref=1 must be a whole parameter: "?a=2&ref=1" names an inviter, "?ref=10"
  // doesn't.
  return (/\/@(\w{3,32})(?=[/?#]|$)/.exec(link) ?? /:\/\/c\/(\w{3,32})\?(?:[^#]*&)?ref=1(?=[&#]|$)/.exec(link))?.[1]
}

function openLink(link: string): void {
  const inviter = inviterIn(link)
  // The first inviter stays: a later link doesn't replace one that is already kept.
  if (inviter && !readKey("vm_ref")) writeKey("vm_ref", inviter)
  const route = internalRoute(link)
  if (route) deliverRoute(fromOutside(route))
}

/** Returns whether the link is new to this tab: a reloaded page gets the link that launched the app once more. */
function markSeen(link: string): boolean {
  if (readKey("vm_link_seen", "sessionStorage") === link) return false
  writeKey("vm_link_seen", link, "sessionStorage")
  return true
}

async function openLaunchLink(app: AppPlugin): Promise<void> {
  if (isAndroidNative) {
    const launch = plugin<{ take(): Promise<{ url?: string }> }>("LaunchLink")
    const link = (await ask(() => launch?.take(), null))?.url
    if (link) openLink(link)
  } else {
    const link = (await ask(() => app.getLaunchUrl(), null))?.url
    if (link && markSeen(link)) openLink(link)
  }
}

export async function startShell(): Promise<void> {
  if (runtimePlatform === "ios") installIosEdgeBack()
  passNetworkChanges()

  const app = registerPlugin<AppPlugin>("App")
  const keyboard = registerPlugin<PluginEvents>("Keyboard")
  const splash = plugin<{ hide(): Promise<void> }>("SplashScreen")

  await setStatusBarStyle(document.documentElement.dataset.theme === "light")
  await tell(() => splash?.hide())
  await tell(async () => setScreenshotsAllowed((await getLockConfig()).allowScreenshots !== false))
  if (isAndroidNative) void lockOrientation("portrait")

  await app.addListener("backButton", ({ canGoBack }: { canGoBack: boolean }) => {
    if (!raise("app:back")) return
    // Behind the lock screen the hidden app must stay as it is.
    if (canGoBack && !document.body.classList.contains("vm-locked")) history.back()
    else app.minimizeApp().catch(() => tell(() => app.exitApp()))
  })
  await app.addListener("appUrlOpen", ({ url }: { url: string }) => {
    // The answer isn't needed, as a link that arrives here is opened even when it repeats. The
    // mark keeps openLaunchLink from opening it again where it checks for seen links.
    markSeen(url)
    openLink(url)
  })
  await openLaunchLink(app)
  await app.addListener("appStateChange", ({ isActive }: { isActive: boolean }) => {
    raise("app:state", { isActive })
    if (isActive) void restoreSpeaker()
  })

  const root = document.documentElement
  await keyboard.addListener("keyboardWillShow", ({ keyboardHeight = 0 }: { keyboardHeight?: number }) => {
    root.style.setProperty("--kb", `${keyboardHeight}px`)
    root.classList.add("kb-open")
  })
  await keyboard.addListener("keyboardWillHide", () => {
    root.style.setProperty("--kb", "0px")
    root.classList.remove("kb-open")
  })
}
