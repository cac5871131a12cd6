import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, signIn, test } from "../harness/page.ts"

const tab = (page: Page, name: string) => page.getByRole("navigation", { name: "Вкладки чатов" }).getByText(name)

test("folders made on two devices at once are on both", async ({ person, browser, service }) => {
  const anna = await person("Анна")
  const phone = anna.page
  await phone.getByRole("button", { name: "Новый чат" }).first().click()
  await phone.getByText("Сейф").click()
  await expect(phone.getByRole("textbox", { name: "Сообщение" })).toBeVisible()
  await phone.goBack()

  const computer = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  await signIn(computer, anna)
  await phone.getByRole("button", { name: "Это я" }).click()
  const makeFolder = async (page: Page, name: string) => {
    await page.getByRole("button", { name: "Сейф" }).click({ button: "right" })
    await page.getByRole("button", { name: "В папку" }).click()
    await page.getByRole("button", { name: "Новая папка с этим чатом" }).click()
    await page.getByLabel("Название папки").fill(name)
    await page.getByRole("button", { name: "Создать папку" }).click()
    await expect(page.getByRole("dialog")).toHaveCount(0)
  }
  await makeFolder(phone, "Дом")
  await expect(tab(computer, "Дом")).toBeVisible()
  // This device slept while the other one made a folder. The connection it had ends with the service.
  await phone.context().setOffline(true)
  await service.stop()
  await service.startAgain()
  await makeFolder(computer, "Работа")
  await phone.context().setOffline(false)
  await expect(tab(phone, "Работа")).toBeVisible()
  await makeFolder(phone, "Дача")
  for (const page of [phone, computer]) {
    for (const name of ["Дом", "Работа", "Дача"]) await expect(tab(page, name)).toBeVisible()
  }

  await raise(phone, "vm:open-join", "нет-такой")
  await expect(phone.getByText("Ссылка больше не работает")).toBeVisible()
  await phone.keyboard.press("Escape")
  await computer.close()
})
