import { expect, test, vi } from "vitest"

// A tab on an iPhone has neither notifications nor a push manager; the app on its home screen has both.
Object.defineProperty(navigator, "userAgent", { configurable: true, value: "Mozilla/5.0 (iPhone)" })
vi.stubGlobal("Notification", undefined)
const { subscribeWebPush, webPushState } = await import("./push.ts")

test("an iPhone's browser is told to install the app first", async () => {
  expect(webPushState()).toBe("install")
  expect(await subscribeWebPush({ ask: true })).toBe(false)
})
