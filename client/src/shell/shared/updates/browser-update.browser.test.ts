/*
 * Checks that registering the service worker goes on until an attempt succeeds. The first call is
 * rejected, the second gives a worker that becomes redundant, the third finds an active one. Fake
 * timers skip the minute's pause after each failure.
 */
import { expect, test, vi } from "vitest"
import { registerServiceWorker } from "./browser-update.ts"

test("a worker that was lost on the way is fetched again until it is there", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const broken = Object.assign(new EventTarget(), { state: "installing", scriptURL: "" })
  const registration = (workers: object) => Object.assign(new EventTarget(), workers) as ServiceWorkerRegistration
  const register = vi
    .spyOn(navigator.serviceWorker, "register")
    .mockRejectedValueOnce(new TypeError("Failed to fetch"))
    .mockResolvedValueOnce(registration({ installing: broken }))
    .mockResolvedValue(registration({ active: broken }))
  const done = registerServiceWorker()
  await vi.waitFor(() => expect(register).toHaveBeenCalledTimes(1))
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(60_000)
    expect(register).toHaveBeenCalledTimes(2)
  })
  await vi.waitFor(async () => {
    // Repeated with every poll, since the code may not be listening yet when the first event is
    // sent.
    broken.state = "redundant"
    broken.dispatchEvent(new Event("statechange"))
    await vi.advanceTimersByTimeAsync(60_000)
    expect(register).toHaveBeenCalledTimes(3)
  })
  await done
  vi.useRealTimers()
})
