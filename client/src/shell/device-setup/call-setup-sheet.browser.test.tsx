import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android" })
const { raise } = await import("@/core/base/window-events.ts")
const { CallSetupSheet } = await import("./call-setup-sheet.tsx")

const status = { camera: true, mic: false, notifications: false, fullscreen: true, overlay: false }
const opened = () => shell.callsOf("IncomingCall.openSetup").map((options) => options?.which)
/** The person comes back from the system's settings; the phone tells it twice. */
function comeBack(allowed: Partial<typeof status>) {
  Object.assign(status, allowed)
  raise("app:state", { isActive: true })
  document.dispatchEvent(new Event("visibilitychange"))
}

test("missing permissions are asked for one after the other, each once", async () => {
  shell.answer("IncomingCall.setupStatus", () => ({ ...status }))
  await render(<CallSetupSheet open onClose={() => {}} />)
  await expect.element(page.getByText("Готово")).toBeVisible()
  comeBack({})
  await page.getByRole("button", { name: "Включить", exact: true }).click()
  await vi.waitFor(() => expect(opened()).toEqual(["runtime"]))
  comeBack({ mic: true })
  await vi.waitFor(() => expect(opened()).toEqual(["runtime", "notifications"]))
  comeBack({})
  await vi.waitFor(() => expect(opened()).toEqual(["runtime", "notifications", "overlay"]))
  comeBack({ notifications: true, overlay: true })
  await expect.element(page.getByText("Всё включено — звонки будут открываться на весь экран.")).toBeVisible()
  expect(opened()).toHaveLength(3)
})
