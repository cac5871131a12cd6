import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { newPerson } from "../../../../tests/harness/people.ts"
import { resetAccountMemory } from "../base/wipe.ts"
import { api } from "../net/api.ts"
import { getBase } from "../net/mirrors.ts"
import { saveSession } from "../net/session.ts"
import { initPush, retryPush, subscribeWebPush, webPushReached, webPushState } from "./push.ts"

saveSession((await newPerson(getBase())).tokens)

let keyInUse: string | null
let ready: Promise<unknown>
const requestPermission = vi.fn()
const unsubscribe = vi.fn(async () => {
  keyInUse = null
  return true
})
const close = vi.fn()
const subscribe = vi.fn(async ({ applicationServerKey }: { applicationServerKey: Uint8Array }) => {
  keyInUse = btoa(String.fromCharCode(...applicationServerKey))
  return subscription()
})

// A headless browser has no push service behind it.
const subscription = () =>
  keyInUse && {
    options: { applicationServerKey: Uint8Array.from(atob(keyInUse), (char) => char.charCodeAt(0)).buffer },
    unsubscribe,
    toJSON: () => ({ endpoint: "https://push.example/1" }),
  }

function allow(permission: NotificationPermission): void {
  vi.stubGlobal("Notification", { permission, requestPermission })
}

const sentTokens = (fetches: { mock: { calls: Parameters<typeof fetch>[] } }) =>
  fetches.mock.calls.filter(([url]) => String(url).endsWith("/api/push/token")).map(([, init]) => String(init?.body))

beforeEach(() => {
  vi.clearAllMocks()
  keyInUse = null
  const pushManager = { getSubscription: async () => subscription(), subscribe }
  ready = Promise.resolve({ pushManager, getNotifications: async () => [{ close }] })
  Object.defineProperty(navigator, "serviceWorker", {
    configurable: true,
    get: () => ({ ready, getRegistration: () => ready }),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test("asks for permission only when told to", async () => {
  allow("default")
  expect([webPushState(), await subscribeWebPush()]).toEqual(["default", false])
  expect(requestPermission).not.toHaveBeenCalled()
  requestPermission.mockResolvedValue("denied")
  expect(await subscribeWebPush({ ask: true })).toBe(false)
  expect(subscribe).not.toHaveBeenCalled()
})

test("the server gets the subscription; one made for another server key is replaced", async () => {
  allow("granted")
  const fetches = vi.spyOn(window, "fetch")
  const { key } = await api<{ key: string }>("/api/push/vapid")
  keyInUse = btoa("an older key")
  expect(await subscribeWebPush()).toBe(true)
  expect(unsubscribe).toHaveBeenCalledTimes(1)
  expect(keyInUse.replace(/=+$/, "")).toBe(key.replaceAll("-", "+").replaceAll("_", "/"))

  expect(await subscribeWebPush()).toBe(true)
  expect([unsubscribe.mock.calls.length, subscribe.mock.calls.length]).toEqual([1, 1])
  const body = JSON.stringify({ token: '{"endpoint":"https://push.example/1"}', platform: "web" })
  expect(sentTokens(fetches)).toEqual([body, body])
})

test("what the account before was subscribed to ends with its sign-out", async () => {
  allow("granted")
  await subscribeWebPush()
  resetAccountMemory()
  expect(await subscribeWebPush()).toBe(true)
  expect([close, unsubscribe, subscribe].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 2])
})

test("a service worker that is late is reported, and used when it comes, but not for somebody who has left", async () => {
  allow("granted")
  const worker = ready
  const fetches = vi.spyOn(window, "fetch")
  for (const left of [true, false]) {
    let start = (_: Promise<unknown>) => {}
    ready = new Promise((resolve) => {
      start = resolve
    })
    vi.useFakeTimers()
    const result = expect(subscribeWebPush()).rejects.toThrow("уведомления включатся сами")
    await vi.advanceTimersByTimeAsync(8000)
    await result
    vi.useRealTimers()
    if (left) resetAccountMemory()
    start(worker)
    if (left) await ready
    else await vi.waitFor(() => expect(webPushReached).toBe(true))
    expect(sentTokens(fetches)).toHaveLength(left ? 0 : 1)
  }
})

test("a registration lost on the way is made again with the connection", async () => {
  allow("granted")
  const fetches = vi.spyOn(window, "fetch").mockRejectedValue(new TypeError("Failed to fetch"))
  await initPush()
  fetches.mockRestore()
  retryPush()
  await vi.waitFor(() => expect(webPushReached).toBe(true))
  subscribe.mockClear()
  retryPush()
  expect(subscribe).not.toHaveBeenCalled()
})

test("a push service that never answers is reported", async () => {
  allow("granted")
  subscribe.mockReturnValueOnce(new Promise(() => {}))
  vi.useFakeTimers()
  const result = expect(subscribeWebPush()).rejects.toThrow("Служба уведомлений браузера не отвечает")
  await vi.waitFor(() => expect(subscribe).toHaveBeenCalled())
  await vi.advanceTimersByTimeAsync(20_000)
  await result
})
