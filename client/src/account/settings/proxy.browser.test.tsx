import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"

const shell = installPhoneShell({ platform: "android", answers: { "Proxy.get": { host: "" } } })
const { ToastProvider } = await import("@/core/ui/kit.ts")
const { ProxyRow } = await import("./proxy-row.tsx")

const button = (name: string) => page.getByRole("button", { name })
const calls = () =>
  shell.calls.filter(({ plugin }) => plugin === "Proxy").map(({ method, options }) => [method, options])

test("only a proxy through which the service answers is stored", async () => {
  await render(
    <ToastProvider>
      <ProxyRow />
    </ToastProvider>,
  )
  await button("Прокси").click()
  await expect.element(button("Сохранить")).toBeDisabled()
  expect(button("Выключить прокси").query()).toBeNull()
  await button("HTTPS").click()
  await page.getByLabelText("Адрес").fill(" Proxy.Example.com ")
  await page.getByLabelText("Порт").fill("0008080")
  const proxy = { type: "https", host: "proxy.example.com", port: 80 }
  shell.calls.length = 0

  shell.answer("Proxy.apply", new Error("Прокси не отвечает"))
  await button("Сохранить").click()
  await expect.element(page.getByText("Прокси не отвечает")).toBeVisible()
  expect(calls()).toEqual([["apply", proxy]])

  shell.answer("Proxy.apply", undefined)
  const offline = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("offline"))
  await button("Сохранить").click()
  await expect.element(page.getByText("сервер Vellomirk не отвечает")).toBeVisible()
  offline.mockRestore()
  await button("SOCKS5").click()
  expect(page.getByText("сервер Vellomirk не отвечает").query()).toBeNull()
  // What was tried is out of the way again.
  expect(calls().slice(1)).toEqual([
    ["apply", proxy],
    ["clear", undefined],
  ])

  await button("Сохранить").click()
  await expect.element(page.getByText("SOCKS5 · proxy.example.com:80")).toBeVisible()
  expect(calls().slice(-2)).toEqual([
    ["clear", undefined],
    ["save", { ...proxy, type: "socks5" }],
  ])
  await button("Прокси").click()
  await button("Выключить прокси").click()
  await expect.element(page.getByText("Выключен. Для сети, где Vellomirk заблокирован")).toBeVisible()
  expect(calls().at(-1)).toEqual(["clear", { forget: true }])
})
