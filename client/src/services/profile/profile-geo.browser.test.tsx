/*
 * Walks the location part of a profile through the real component in a narrow window, signed in as
 * a newly made person whose tokens are saved before rendering. The steps build on each other: a
 * temporary city is refused until a country is stored, then home, temporary city and privacy are
 * set, and at last the person returns home. After the main steps the test compares the screen or
 * the stored status, which it reads back through the API.
 */
import type { ProfileStatus } from "@contract/profile.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { saveSession } from "@/core/net/session.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { ProfileGeoStatus } from "./profile-geo-status.tsx"

const stored = () => api<ProfileStatus>("/api/profile/status")
const button = (name: string | RegExp) => page.getByRole("button", { name })

test("somebody tells where they live, who may know it, and that they are away for a while", async () => {
  await page.viewport(390, 780)
  const { tokens } = await newPerson(getBase())
  saveSession(tokens)
  const onChanged = vi.fn()
  await render(
    <ToastProvider>
      <ProfileGeoStatus onChanged={onChanged} />
    </ToastProvider>,
  )
  await button(/Я сейчас в другом городе/).click()
  await expect.element(page.getByText("Сначала укажите страну в профиле")).toBeVisible()
  await expect.element(button("Сохранить")).toBeDisabled()
  await button("Закрыть").click()

  await button(/Пол, страна, город/).click()
  await page.getByText("Страна", { exact: true }).click()
  await page.getByRole("dialog").getByRole("button", { name: "Россия" }).click()
  // The search matches the country code too: "kz" finds Казахстан.
  await page.getByPlaceholder("Поиск страны…").fill("kz")
  await button("Казахстан").click()
  await page.getByPlaceholder("Начните вводить…").fill("Алм")
  // Suggestions arrive some time after the typing, so the first option is polled for.
  await expect.poll(() => document.querySelector<HTMLOptionElement>("datalist option")?.value).toBe("Алматы")
  await page.getByPlaceholder("Начните вводить…").fill("Алматы")
  await button("Женский").click()
  await button("Сохранить").click()
  await expect.element(page.getByText("Алматы · KZ")).toBeVisible()
  expect(await stored()).toMatchObject({ country: "KZ", city: "Алматы", gender: "f", complete: true })

  await button(/Я сейчас в другом городе/).click()
  // The spaces around the city must be gone in what is shown and stored below.
  await page.getByPlaceholder("Сочи").fill(" Ташкент ")
  await button("30").click()
  await button("Сохранить").click()
  await expect.element(page.getByText("сейчас: Ташкент · KZ")).toBeVisible()
  await button("Контакты").click()
  // Nothing on the screen is awaited after the privacy choice, so the stored status is polled
  // until it has changed. The home city must outlive the temporary one.
  await expect.poll(stored).toMatchObject({ city: "Алматы", current_city: "Ташкент", privacy: { city: "contacts" } })
  await button(/Я сейчас в другом городе/).click()
  await button("Вернуться домой (Алматы)").click()
  await expect.element(page.getByText("Алматы · KZ")).toBeVisible()
  // One call for each stored change: home, temporary city, privacy, return. Opening and closing
  // the first dialog adds none.
  expect(onChanged).toHaveBeenCalledTimes(4)
})
