import { afterEach, expect, test } from "vitest"
import { cdp } from "vitest/browser"
import { applyAppearance, loadSettings } from "./appearance.ts"
import "../ui/tokens.css"

const page = document.documentElement
const looks = () => {
  const { theme, wallpaper } = page.dataset
  return [theme, page.style.getPropertyValue("--message-size"), wallpaper]
}
const setSystem = (value: string) =>
  (cdp() as { send(method: string, params: unknown): Promise<void> }).send("Emulation.setEmulatedMedia", {
    features: [{ name: "prefers-color-scheme", value }],
  })

afterEach(() => localStorage.clear())

test("only known looks count, and the media rule is always this device's", () => {
  const meta = document.head.appendChild(Object.assign(document.createElement("meta"), { name: "theme-color" }))
  applyAppearance(loadSettings())
  expect(looks()).toEqual([undefined, "0.9375rem", undefined])
  applyAppearance({ theme: "light", textSize: "xl", wallpaper: "forest", mediaStorage: "device" })
  expect([...looks(), meta.content]).toEqual(["light", "1.1875rem", "forest", "#ffffff"])
  expect(getComputedStyle(page).getPropertyValue("--bg")).toBe("#f2f5f3")
  applyAppearance({ theme: "neon", textSize: "xxl", wallpaper: "toString", mediaStorage: "device" })
  expect([...looks(), meta.content]).toEqual([undefined, "0.9375rem", undefined, "#070a08"])

  for (const [stored, settings] of [
    ['{"theme":"light","mediaStorage":"cloud","own":1}', { theme: "light", mediaStorage: "device", own: 1 }],
    ["{broken", { mediaStorage: "device" }],
    ["[1]", { mediaStorage: "device" }],
  ] as const) {
    localStorage.setItem("vm_settings", stored)
    expect(loadSettings()).toEqual(settings)
  }
})

test("the system's theme is followed until another is chosen", async () => {
  await setSystem("dark")
  applyAppearance({ theme: "system", mediaStorage: "device" })
  expect(page.dataset.theme).toBeUndefined()
  await setSystem("light")
  await expect.poll(() => page.dataset.theme).toBe("light")
  applyAppearance({ theme: "dark", mediaStorage: "device" })
  await setSystem("dark")
  await setSystem("light")
  expect(page.dataset.theme).toBeUndefined()
})
