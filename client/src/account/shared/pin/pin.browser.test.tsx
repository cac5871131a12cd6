/*
 * Drives the lock screen, and the form for a new PIN, with key presses in a browser. Failures pass
 * through localStorage: the tests write the count and the end of a wait there, mount the screen as
 * a restart would, and read the count back. Only that entry is cleared before each test, and those
 * that type into the lock set its PIN themselves.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { cleanup, render } from "vitest-browser-react"
import { setPin } from "@/core/vault/lock.ts"
import { getLockConfig, saveLockConfig } from "@/core/vault/lock-config.ts"
import { PinSetup } from "../../settings/pin-setup.tsx"
import { LockScreen, pinLengthOf } from "./lock-screen.tsx"

const title = (text: string | RegExp) => expect.element(page.getByRole("heading", { name: text })).toBeVisible()
const fails = () => JSON.parse(localStorage.getItem("vm_pin_fails") ?? "null")
const storeFails = (n: number, until = 0) => localStorage.setItem("vm_pin_fails", JSON.stringify({ n, until }))

beforeEach(() => localStorage.removeItem("vm_pin_fails"))

async function showLock(props: Partial<Parameters<typeof LockScreen>[0]> = {}) {
  await cleanup()
  const onResult = vi.fn()
  await render(<LockScreen config={await getLockConfig()} onResult={onResult} compact {...props} />)
  return onResult
}

test("makes the user wait longer after each wrong PIN, over restarts", async () => {
  await setPin("1234")
  // The clock stands still: each number of seconds would be on the screen for one second only.
  vi.useFakeTimers({ toFake: ["Date"] })
  onTestFinished(() => void vi.useRealTimers())
  // The index is the count stored beforehand: with n = 2 the typed PIN is the third wrong one, so
  // 5 s. For 6 and 7 the wait stays at the cap of 60 s.
  for (const [n, seconds] of [0, 0, 5, 10, 20, 40, 60, 60].entries()) {
    storeFails(n)
    await showLock()
    await userEvent.keyboard("1111")
    if (seconds) await title(`Подождите ${seconds} с`)
    else await expect.poll(fails).toEqual({ n: n + 1, until: 0 })
    expect(fails().n).toBe(n + 1)
  }

  // The last round left 8 failures and a wait of 60 s in storage; a new mount has to show it and
  // ignore even the right PIN.
  const locked = await showLock()
  await title(/Подождите (60|59) с/)
  await userEvent.keyboard("1234")
  expect(locked).not.toHaveBeenCalled()

  await showLock()
  // Stored after the mount, so the pad learns of the wait only when a digit is typed. The count
  // stays 4 because no PIN is checked.
  storeFails(4, Date.now() + 10_000)
  await userEvent.keyboard("1111")
  // Guessed at in another tab.
  await title(/Подождите (10|9) с/)
  expect(fails().n).toBe(4)

  // Stored while the clock was a month ahead.
  storeFails(3, Date.now() + 30 * 24 * 3_600_000)
  await showLock()
  // getPinFails cuts the stored end down to one minute from now.
  await title("Подождите 60 с")
})

test("opens with the right PIN and forgets the failures", async () => {
  await setPin("1234")
  storeFails(2)
  const onResult = await showLock()
  // Backspace takes the 9 away: 12 and then 34 make 1234.
  await userEvent.keyboard("129{Backspace}34")
  await expect.poll(() => onResult.mock.calls).toEqual([["ok"]])
  expect(fails()).toBeNull()
})

test("offers biometrics only without a duress PIN", async () => {
  await saveLockConfig({ biometrics: true, duress: false })
  const config = await getLockConfig()
  const key = page.getByRole("button", { name: "Биометрия" })
  // With onCancel given, either key could fill the place at the bottom left: biometrics comes
  // first, and cancelling shows only without it.
  await showLock({ config, onCancel: () => {} })
  await expect.element(key).toBeVisible()
  await showLock({ config: { ...config, duress: true }, onCancel: () => {} })
  await expect.element(page.getByRole("button", { name: "Отмена" })).toBeVisible()
  expect(key.query()).toBeNull()
})

test("a pad that is hidden takes no keys", async () => {
  await setPin("1234")
  await cleanup()
  const onResult = vi.fn()
  const config = await getLockConfig()
  await render(
    <div style={{ display: "none" }}>
      <LockScreen config={config} onResult={onResult} compact />
    </div>,
  )
  await userEvent.keyboard("1111")
  await new Promise((done) => setTimeout(done, 500))
  expect(fails()).toBeNull()
})

test("knows the length of older PINs", () => {
  expect([{ pinLength: 5 }, { pinHash: "x" }, {}].map(pinLengthOf)).toEqual([5, 6, 4])
})

test("a new PIN has to be typed twice alike", async () => {
  // The rejection is there to show that the pad returns to the first step after a failed save.
  const onDone = vi.fn(() => Promise.reject(new Error("disk full")))
  await cleanup()
  await render(<PinSetup onDone={onDone} onCancel={() => {}} />)
  await userEvent.keyboard("1234")
  await title("Повторите PIN-код")
  await userEvent.keyboard("1235")
  await expect.element(page.getByText("PIN-коды не совпадают, начните заново")).toBeVisible()
  await title("Придумайте PIN-код")
  // Both entries come in one go: the repeat must not lose a digit while the step changes.
  await userEvent.keyboard("56785678")
  await expect.poll(() => onDone.mock.calls).toEqual([["5678"]])
  await title("Придумайте PIN-код")
})
