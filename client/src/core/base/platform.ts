import { Capacitor } from "@capacitor/core"

// Which host runs the client. Imports nothing of ours, so every module may ask.

export interface ProxyConfig {
  type: "socks5" | "http" | "https"
  host: string
  port: number
}

export interface DesktopUpdateState {
  state?: string
  version?: string
  /** How much is downloaded, 0 to 100. */
  percent?: number
  error?: string
}

/** The object that the Windows shell gives the page. Older shells lack some of the methods. */
interface DesktopBridge {
  setTheme?(theme: string): void
  setBadge?(count: number, icon: string | null): void
  show?(): void
  attention?(): void
  refocus?(): void
  frameGuard?(on: boolean): void
  checkUpdate?(): void
  installUpdate?(): void
  onUpdate?(listener: (state: DesktopUpdateState) => void): void
  updateState?(): Promise<DesktopUpdateState>
  info?(): Promise<{ autostart: boolean }>
  setAutostart?(on: boolean): Promise<boolean>
  getProxy?(): Promise<ProxyConfig | null>
  testProxy?(proxy: ProxyConfig): Promise<{ ok: boolean; ms?: number; error?: string }>
  setProxy?(proxy: ProxyConfig | null): Promise<{ ok: boolean; proxy?: ProxyConfig | null; error?: string }>
}

const page = globalThis as { vellomirkDesktop?: DesktopBridge }
const agent = globalThis.navigator?.userAgent ?? ""

export const isNative = Capacitor.isNativePlatform()
export const runtimePlatform = Capacitor.getPlatform() as "android" | "ios" | "web"
export const isAndroidNative = isNative && runtimePlatform === "android"
export const isIOS =
  /iPad|iPhone|iPod/.test(agent) ||
  (globalThis.navigator?.platform === "MacIntel" && (globalThis.navigator?.maxTouchPoints ?? 0) > 1)
/** Only for what can't be asked in any other way. */
export const isFirefox = "mozInnerScreenX" in globalThis
export const isStandalone =
  globalThis.matchMedia?.("(display-mode: standalone)").matches === true ||
  (globalThis.navigator as { standalone?: boolean } | undefined)?.standalone === true

/**
 * Safari, like every browser of an iPhone, deletes all that a site has stored after seven days without a visit, unless it
 * stands on the home screen.
 */
export const forgetsSites = !isNative && !isStandalone && /^Apple/.test(globalThis.navigator?.vendor ?? "")

/** The page is the casino's own site, not the messenger. */
export const isCasinoSite = /^\/casino(\/|$)/.test(globalThis.location?.pathname ?? "")

export const desktopBridge: DesktopBridge | null = page.vellomirkDesktop ?? null
export const isDesktop = desktopBridge !== null

/** True outside the desktop shell; inside it, whether its window is seen and has the focus. */
export function desktopFocused(): boolean {
  return !isDesktop || (document.visibilityState === "visible" && document.hasFocus())
}
