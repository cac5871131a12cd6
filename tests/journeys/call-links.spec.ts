import type { Page } from "playwright/test"
import { expect, hasSaid, loseAnswer, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"
import { openSealedChat } from "../harness/sealed-chat.ts"

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true })
const goTo = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Разделы" }).getByRole("button", { name }).click()

test("a link brings people into one call, until it is revoked", async ({ person, service, browser }) => {
  const [{ page: anna }, { page: boris }] = [await person("Анна"), await person("Борис", "desktop")]
  const sheet = anna.getByRole("dialog", { name: "Звонок по ссылке" })
  const openLinks = async () => {
    await button(anna, "Новый чат").first().click()
    await anna.getByText("Звонок по ссылке").click()
  }
  await openLinks()
  await loseAnswer(anna, "**/api/call-links")
  await button(anna, "Аудио").click()
  await hasSaid(anna, "Нет соединения с сервером")
  await button(anna, "Аудио").click()
  const share = anna.getByRole("dialog", { name: "Поделиться" })
  const [link = ""] = /\/call\/[\w-]+/.exec(await share.innerText()) ?? []
  await button(anna, "Закрыть").last().click()
  // Made once, though its first answer was lost.
  await expect(button(anna, "Войти")).toHaveCount(1)
  await button(anna, "Войти").click()

  const enter = (page: Page) =>
    page.getByRole("dialog", { name: "Войти в звонок?" }).getByRole("button", { name: "Войти" }).click()
  await boris.goto(link)
  await enter(boris)
  await expect(anna.getByRole("dialog", { name: "Звонок: Борис" })).toBeVisible()
  // Whoever isn't signed in yet comes in after that.
  const { login, password } = await newPerson(service.origin, { name: "Вера" })
  const vera = await (await browser.newContext()).newPage()
  await vera.goto(link)
  await button(vera, "Войти").first().click()
  await vera.getByLabel("Логин").fill(login)
  await vera.getByLabel("Пароль", { exact: true }).fill(password)
  await vera.keyboard.press("Enter")
  await enter(vera)
  for (const page of [anna, boris, vera]) await expect(page.getByText(/^3 в звонке/)).toBeVisible()

  await button(anna, "Выйти").click()
  await openLinks()
  await expect(sheet.getByText(/Сейчас в звонке: 2/)).toBeVisible()
  await button(anna, "Отозвать").click()
  await anna.getByRole("dialog", { name: "Отозвать ссылку?" }).getByRole("button", { name: "Отозвать" }).click()
  await expect(sheet.getByText("Мои ссылки")).toBeHidden()
  await anna.goto(link)
  await expect(anna.getByText("Ссылка больше не работает")).toBeVisible()
  await expect(boris.getByRole("dialog", { name: "Звонок: Вера" })).toBeVisible()
  await vera.context().close()
})

test("somebody refused asks, is allowed and calls; the list tells each their side", async ({ person, service }) => {
  const people = [await person("Анна", "desktop"), await person("Борис")] as const
  const [anna, boris] = people.map(({ page }) => page) as [Page, Page]
  await (await openSealedChat(service.origin, ...people)).say("Привет")
  await goTo(anna, "Настройки")
  await anna.getByText("Кто может мне звонить").click()
  const sheet = anna.getByRole("dialog", { name: "Кто может мне звонить" })
  await sheet.getByRole("group", { name: "Звонки", exact: true }).getByRole("button", { name: "Контакты" }).click()
  await expect(sheet.getByRole("group", { name: "Видеозвонки" }).getByRole("button", { name: "Все" })).toBeDisabled()
  await anna.keyboard.press("Escape")
  await expect(anna.getByText("Звонят только контакты")).toBeVisible()

  await boris.getByText("Анна").click()
  await button(boris, "Видеозвонок").click()
  await button(boris, "Отправить запрос на звонок").click()
  await button(boris, "Понятно").click()
  await button(boris, "Видеозвонок").click()
  await expect(boris.getByText("Запрос отправлен. Когда Анна разрешит")).toBeVisible()
  await button(boris, "Понятно").click()

  await goTo(anna, "Чаты")
  await anna.getByText("Борис").first().click()
  await button(anna, "Разрешить").click()
  await hasSaid(boris, "Анна разрешил(а) вам звонить — можно позвонить")
  await button(boris, "Позвонить").click()
  await button(anna, "Принять").click()
  await expect(boris.locator(".call-overlay").getByText(/^00:(?!00)\d\d$/)).toBeVisible()
  await button(boris, "Ещё").click()
  await button(boris, "Маска голоса").click()
  await button(boris, "Робот").click()
  await hasSaid(boris, "Голос изменён: робот")
  await button(boris, "Завершить").click()
  await button(boris, "Назад").click()
  for (const [page, side] of [
    [anna, "Входящий"],
    [boris, "Исходящий"],
  ] as const) {
    await goTo(page, "Звонки")
    await expect(page.getByText(new RegExp(`${side} · \\d+:\\d\\d · видео`))).toBeVisible()
  }
})
