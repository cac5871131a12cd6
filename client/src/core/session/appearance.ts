/*
 * Turns the look settings kept on the device into the state of the page: theme and wallpaper
 * become data attributes on the root element, the text size a CSS variable, and the bars around
 * the page get a matching colour. A key that isn't in the lists here falls back to a default, so
 * stale settings still give a usable page. With the theme "system" a listener on the colour scheme
 * query outlives the call, and the next call takes it off first.
 */
import { desktopBridge, isCasinoSite } from "../base/platform.ts"
import { readJson } from "../base/storage.ts"
import type { AppSettings } from "../chats/app-store.ts"
import { setStatusBarStyle } from "../native/native.ts"

interface Choice {
  key: string
  label: string
}

export const THEMES: readonly Choice[] = [
  { key: "dark", label: "Тёмная" },
  { key: "light", label: "Светлая" },
  { key: "system", label: "Как в системе" },
]

/** `px`: size of message texts. */
export const TEXT_SIZES: readonly (Choice & { px: number })[] = [
  { key: "s", label: "Мелкий", px: 13 },
  { key: "m", label: "Обычный", px: 15 },
  { key: "l", label: "Крупный", px: 17 },
  { key: "xl", label: "Огромный", px: 19 },
]

export const WALLPAPERS: readonly Choice[] = [
  { key: "default", label: "Vellomirk" },
  { key: "plain", label: "Без фона" },
  { key: "forest", label: "Лес" },
  { key: "night", label: "Ночь" },
  { key: "violet", label: "Фиалка" },
  { key: "sunset", label: "Закат" },
  { key: "dots", label: "Точки" },
  { key: "grid", label: "Сетка" },
]

const systemLight = globalThis.matchMedia?.("(prefers-color-scheme: light)")

function prefersLight(): boolean {
  return systemLight?.matches === true
}

/** The looks of this device. */
export function loadSettings(): AppSettings {
  const stored = readJson<Record<string, unknown>>("vm_settings")
  // An array or a primitive counts as no settings. A null passes the typeof test too, and
  // spreading it adds nothing.
  const known = typeof stored === "object" && !Array.isArray(stored) ? stored : {}
  return { ...known, mediaStorage: "device" }
}

const has = (choices: readonly Choice[], key: unknown) => choices.some((choice) => choice.key === key)

let stopFollowing = () => {}

/** Shows the looks on the page; with the theme "system" it goes on following the system. */
export function applyAppearance(settings: AppSettings): void {
  // The casino's site has looks of its own, whoever is signed in.
  if (isCasinoSite) return
  const theme = has(THEMES, settings.theme) ? settings.theme! : "dark"
  try {
    desktopBridge?.setTheme?.(theme)
  } catch {
    // The window frame keeps its colour; the page has its own.
  }

  const light = theme === "light" || (theme === "system" && prefersLight())
  const page = document.documentElement
  if (light) page.dataset.theme = "light"
  else delete page.dataset.theme
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", light ? "#ffffff" : "#070a08")
  void setStatusBarStyle(light)

  // The old listener holds the settings of an earlier call and would put them back when the system
  // changes, so it goes before a new one comes.
  stopFollowing()
  stopFollowing = () => {}
  if (theme === "system" && systemLight) {
    const follow = () => applyAppearance(settings)
    systemLight.addEventListener("change", follow)
    stopFollowing = () => systemLight.removeEventListener("change", follow)
  }

  const size = TEXT_SIZES.find((choice) => choice.key === settings.textSize)?.px ?? 15
  // In rem the text follows the root font size: 15 px gives 0.9375rem.
  page.style.setProperty("--message-size", `${size / 16}rem`)
  if (has(WALLPAPERS, settings.wallpaper) && settings.wallpaper !== "default")
    page.dataset.wallpaper = settings.wallpaper
  else delete page.dataset.wallpaper
}
