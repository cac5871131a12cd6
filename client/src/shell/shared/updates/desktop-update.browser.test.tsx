/*
 * Drives the version row and the update sheet as in the Windows shell, whose updater is played by
 * a fake that sends states. One test follows a download up to the installation and its timeout,
 * the others cover a check that finds nothing or fails, and the autostart switch. The row is
 * rendered anew before each test, with no offer held.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { installDesktopShell } from "../../../../../tests/fakes/desktop-shell.ts"

/**
 * Has to come before the imports below: desktop-update.ts subscribes to the bridge while it loads.
 */
const shell = installDesktopShell({ answers: { info: { autostart: false }, setAutostart: false } })
const { ToastProvider } = await import("@/core/ui/kit.ts")
const { AppVersionRow } = await import("@/account/settings/app-version-row.tsx")
const { setUpdateInfo } = await import("./update-info.ts")

const row = () => page.getByRole("button", { name: /^(Проверить обновления|Обновить до)/ })
const button = (name: string) => page.getByRole("button", { name, exact: true })

beforeEach(async () => {
  // With an offer left over, a check would return it at once and not ask the shell.
  setUpdateInfo(null)
  shell.calls.length = 0
  await render(
    <ToastProvider>
      <AppVersionRow />
    </ToastProvider>,
  )
})
afterEach(() => vi.restoreAllMocks())

test("a download is followed until the shell can install it", async () => {
  const asked = vi.spyOn(window, "fetch")
  shell.update({ state: "downloading", version: "2.1", percent: 10.4 })
  await expect.element(row()).toHaveTextContent("Обновить до 2.1Скачивается… 10%")
  await row().click()
  await expect.element(button("Обновить")).toBeDisabled()
  shell.update({ state: "downloading", version: "2.1", percent: 20 })
  await expect.element(page.getByText("Скачиваем обновление… 20%")).toBeVisible()
  shell.update({ state: "ready", version: "2.1" })
  // Watched from here on, so that the sheet's one-minute timer can be found and fired by hand.
  const timers = vi.spyOn(window, "setTimeout")
  await button("Обновить").click()
  expect(shell.callsOf("installUpdate")).toHaveLength(1)

  // Under way, nothing takes the sheet away.
  await expect.element(page.getByText("Vellomirk откроется сам")).toBeVisible()
  await expect.element(button("Закрыть")).not.toBeInTheDocument()
  // Three states came for 2.1, but just the first asks for the notes: the later ones find the
  // offer already held.
  expect(asked.mock.calls.filter(([url]) => String(url).endsWith("/api/app/version"))).toHaveLength(1)

  // Unless the installer has failed.
  const [giveUp, , ...args] = timers.mock.calls.find(([, ms]) => ms === 60_000)!
  ;(giveUp as (...args: unknown[]) => void)(...args)
  await expect.element(button("Обновить")).toBeEnabled()
})

test.each([
  ["none", /^У вас последняя версия/],
  ["error", "Сервер обновлений недоступен, попробуйте позже"],
])("the updater finds %s", async (state, told) => {
  await row().click()
  await expect.poll(() => shell.callsOf("checkUpdate")).toHaveLength(1)
  // Sent only after the shell was asked: the check is waiting by then, and this state ends its
  // wait.
  shell.update({ state })
  await expect.element(page.getByText(told)).toBeVisible()
})

test("the autostart switch shows what the shell made of it", async () => {
  const toggle = page.getByRole("switch", { name: "Запускать вместе с Windows" })
  await toggle.click()
  await expect.poll(() => shell.callsOf("setAutostart")).toEqual([[true]])
  // The fake answers false although true was asked for, and the switch has to follow the answer.
  await expect.element(toggle).not.toBeChecked()
})
