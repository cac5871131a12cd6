import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { createStore } from "zustand/vanilla"
import { listen, raise, type WindowEvents } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { shellTakesRoutes } from "@/core/links/links.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { DeviceSetupHost } from "./device-setup-host.tsx"

const app = createStore(() => ({ user: { id: 1, username: "anna", display_name: "Анна" } })) as unknown as AppStore
const address = location.href
shellTakesRoutes()
const raised: unknown[] = []
const NAMES = ["vm:open-chat", "vm:open-case", "vm:open-wallet", "vm:open-product"] satisfies (keyof WindowEvents)[]
for (const name of NAMES) listen(name, (detail) => raised.push([name, detail]))

const open = () =>
  render(
    <AppContext value={app}>
      <ToastProvider>
        <DeviceSetupHost />
      </ToastProvider>
    </AppContext>,
  )
const offer = page.getByRole("button", { name: "Включить уведомления" })
const seen = () => localStorage.getItem("vm_webpush_seen")

beforeEach(() => {
  raised.length = 0
  localStorage.removeItem("vm_webpush_seen")
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  vi.stubGlobal("Notification", { permission: "default", requestPermission: async () => "default" })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  history.replaceState(history.state, "", address)
})

test.each([
  ["?chat=12&p2p=5", ["vm:open-chat", 12]],
  ["?p2p=5&p2pcase=6", ["vm:open-case", 6]],
  ["?p2p=5", ["vm:open-wallet", { p2p: "deals", deal: 5 }]],
  ["?chat=abc", undefined],
])("an app started at %s opens it", async (query, event) => {
  history.replaceState(history.state, "", query)
  await open()
  expect(location.search).toBe(event ? "" : query)
  await vi.advanceTimersByTimeAsync(600)
  expect(raised).toEqual(event ? [event] : [])
})

test("a tapped notification opens what it was about", async () => {
  await open()
  const tell = (data: unknown) => navigator.serviceWorker.dispatchEvent(new MessageEvent("message", { data }))
  tell({ type: "vm:open-chat", chat_id: "7" })
  tell({ type: "vm:open-chat", chat_id: null })
  tell({ type: "vm:open-p2p", order_id: 8 })
  tell({ type: "vm:open-case", order_id: 9 })
  tell({ type: "vm:open-link", url: "/p/escrow/10" })
  tell(null)
  expect(raised).toEqual([
    ["vm:open-chat", 7],
    ["vm:open-wallet", { p2p: "deals", deal: 8 }],
    ["vm:open-case", 9],
    ["vm:open-product", { key: "escrow", deal: 10 }],
  ])
})

test("notifications are offered once, when nothing else is open and nobody writes", async () => {
  localStorage.setItem("vm_webpush_seen", "1")
  await open()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(offer.query()).toBeNull()

  localStorage.removeItem("vm_webpush_seen")
  const other = document.createElement("div")
  other.className = "sheet-backdrop"
  document.body.append(other)
  await open()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([offer.query(), seen()]).toEqual([null, null])
  other.remove()
  const field = document.createElement("textarea")
  document.body.append(field)
  field.focus()
  field.value = "Прив"
  await vi.advanceTimersByTimeAsync(10_000)
  expect([offer.query(), seen()]).toEqual([null, null])
  field.value = ""
  await vi.advanceTimersByTimeAsync(5000)
  field.remove()
  await expect.element(offer).toBeVisible()
  expect(seen()).toBe("1")
})

test("a browser whose push service is out of reach says so, and can try again", async () => {
  vi.useRealTimers()
  const subscribe = vi.fn(async () => {
    throw new DOMException("Registration failed", "AbortError")
  })
  const worker = { pushManager: { getSubscription: async () => null, subscribe } }
  vi.spyOn(navigator.serviceWorker, "ready", "get").mockResolvedValue(worker as never)
  vi.spyOn(window, "fetch").mockImplementation(async () => Response.json({ key: "AAAA" }))
  const notification = { permission: "default", requestPermission: async () => (notification.permission = "granted") }
  vi.stubGlobal("Notification", notification)
  await open()
  raise("vm:notify-setup")
  await offer.click()
  await expect.element(page.getByText("Служба уведомлений браузера не отвечает")).toBeVisible()
  // Allowed by now, but nothing would come.
  await page.getByRole("button", { name: "Закрыть" }).click()
  raise("vm:notify-setup")
  await expect.element(offer).toBeEnabled()
})
