/*
 * Drives the version row and the update sheet as on an Android phone, with a fake native shell for
 * the plugin and a mocked fetch for the version request. Each test starts with open(), which sets
 * both answers, renders the row and presses it, so that the comparison of build numbers runs for
 * real. The offer it leads to lives in a module-level store, which is why it is cleared after each
 * test.
 */
import type { AppVersionInfo } from "@contract/app-version.ts"
import { afterEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { installPhoneShell } from "../../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android" })
/**
 * Loaded dynamically, because static imports would be evaluated before the fake shell above is
 * installed.
 */
const { apiBases, getBase } = await import("@/core/net/mirrors.ts")
const { ToastProvider } = await import("@/core/ui/kit.ts")
const { AppVersionRow } = await import("@/account/settings/app-version-row.tsx")
const { setUpdateInfo } = await import("./update-info.ts")

const button = (name: string) => page.getByRole("button", { name, exact: true })
const row = (name: RegExp) => page.getByRole("button", { name })

/** The server's newest version, beside the installed build 7. */
async function open(version: Partial<AppVersionInfo>) {
  // The test's fields are spread last: min_code 8 against the installed 7 makes the update
  // compulsory, code 7 against 7 leaves nothing to offer.
  vi.spyOn(window, "fetch").mockImplementation(async () =>
    Response.json({ code: 8, name: "2.1", notes: [], min_code: 0, ...version }),
  )
  shell.answer("AppUpdate.info", { versionCode: 7, versionName: "2.0", canInstall: true })
  await render(
    <ToastProvider>
      <AppVersionRow />
    </ToastProvider>,
  )
  await row(/^(Проверить|Обновить до)/).click()
}
afterEach(() => {
  vi.restoreAllMocks()
  setUpdateInfo(null)
  shell.calls.length = 0
})

test("a new package is downloaded from the mirror of the moment, with the leave to install it", async () => {
  await open({})
  // Changed after the check has had its answer: the sheet asks again before a download, and an
  // explicit false leads to the settings step.
  shell.answer("AppUpdate.info", { canInstall: false })
  await button("Обновить").click()
  await button("Открыть настройки").click()
  expect(shell.callsOf("AppUpdate.openInstallSettings")).toHaveLength(1)

  shell.answer("AppUpdate.info", { canInstall: true })
  // Keeps the download pending until the test ends it, so that the progress can be looked at.
  let finish = (_: unknown) => {}
  shell.answer("AppUpdate.downloadAndInstall", () => new Promise((resolve) => (finish = resolve)))
  // Stands for the return from the settings: the sheet goes on by itself, without another press.
  document.dispatchEvent(new Event("visibilitychange"))
  await expect.poll(() => shell.callsOf("AppUpdate.downloadAndInstall")).toHaveLength(1)
  shell.raise("AppUpdate", "progress", { percent: 41.7 })
  await expect.element(page.getByText("Скачиваем обновление… 42%")).toBeVisible()
  await expect.element(button("Закрыть")).not.toBeInTheDocument()

  const urls = [getBase(), ...apiBases.filter((base) => base !== getBase())]
  expect(shell.callsOf("AppUpdate.downloadAndInstall")).toEqual([
    { urls: urls.map((base) => `${base}/download/vellomirk.apk?v=8`), versionCode: 8 },
  ])
  finish(new Error("Не хватает места"))
  await expect.element(page.getByText("Не хватает места")).toBeVisible()
  await button("Позже").click()
})

test("a build that is too old can't put it off", async () => {
  await open({ min_code: 8 })
  await expect.element(button("Обновить")).toBeVisible()
  await expect.element(button("Позже")).not.toBeInTheDocument()
  await expect.element(button("Закрыть")).not.toBeInTheDocument()
})

test("the installed build is the newest", async () => {
  await open({ code: 7 })
  await expect.element(page.getByText(/^У вас последняя версия/)).toBeVisible()
  await expect.element(row(/^Проверить обновления/)).toBeVisible()
})
