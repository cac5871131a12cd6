import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, hasSaid, test } from "../harness/page.ts"

const field = (page: Page) => page.getByRole("textbox", { name: "Сообщение" })
const row = (page: Page, text: string) =>
  page.getByRole("log", { name: "Сообщения" }).locator("[id^=msg-]").filter({ hasText: text })
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true })

test("a message is translated after one question, and only as long as its text stands", async ({ person }) => {
  const [{ page: anna }, { page: boris, user }] = await Promise.all([person("Анна"), person("Борис")])
  await raise(anna, "vm:open-handle", user.username)
  for (const text of ["See you at eight", "Ну хорошо"]) {
    await field(anna).fill(text)
    await field(anna).press("Enter")
  }
  await boris.getByText("Анна").click()
  const choose = async (page: Page, text: string, action: string) => {
    await row(page, text).getByText(text, { exact: true }).click({ button: "right" })
    await button(page, action).click()
  }
  const english = row(boris, "See you")

  await choose(boris, "See you at eight", "Перевести")
  const question = boris.getByRole("dialog", { name: "Перевести сообщение?" })
  await question.getByRole("button", { name: "Отмена" }).click()
  await choose(boris, "See you at eight", "Перевести")
  await boris.route("**/api/translate", (route) => route.fulfill({ status: 502, json: { error: "Переводчик молчит" } }))
  await question.getByRole("button", { name: "Перевести" }).click()
  await hasSaid(boris, "Переводчик молчит")
  await expect(english.getByText("Перевожу…")).toBeHidden()
  await boris.unroute("**/api/translate")

  await choose(boris, "See you at eight", "Перевести")
  await expect(english.getByText("Перевод с английского")).toBeVisible()
  await choose(boris, "See you at eight", "Скрыть перевод")
  await expect(english.getByText("Перевод с английского")).toBeHidden()
  await choose(boris, "Ну хорошо", "Перевести")
  await hasSaid(boris, "Сообщение уже на русском")

  await choose(boris, "See you at eight", "Перевести")
  await expect(english.getByText("Перевод с английского")).toBeVisible()
  await choose(anna, "See you at eight", "Изменить")
  await field(anna).fill("See you at nine")
  await button(anna, "Сохранить").click()
  await expect(english.getByText("nine")).toBeVisible()
  await expect(english.getByText("Перевод с английского")).toBeHidden()
})
