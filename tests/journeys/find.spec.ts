import { expect, test } from "../harness/page.ts"

test("one field finds own chats, words in them, and people who are not there yet", async ({ person }) => {
  const [anna, boris, vera] = [await person("Анна"), await person("Борис"), await person("Вера")]
  const { page } = anna
  const field = page.getByRole("textbox", { name: "Поиск" }).first()
  await field.fill(`@${boris.user.username}`)
  await page.getByRole("button", { name: "Борис" }).click()
  const message = page.getByRole("textbox", { name: "Сообщение" })
  for (const text of ["Палатку беру я", "А спальник есть?"]) {
    await message.fill(text)
    await message.press("Enter")
    await expect(page.getByText(text)).toBeVisible()
  }
  await expect(boris.page.getByRole("button", { name: "Анна" })).toContainText("спальник")
  await page.goBack()

  await field.fill("палатк")
  await expect(page.getByRole("heading", { name: "Сообщения" })).toBeVisible()
  await page.getByRole("button", { name: "Палатку беру я" }).click()
  await expect(page.getByRole("log").getByText("Палатку беру я")).toBeVisible()
  await page.goBack()

  await field.fill(vera.user.username)
  await expect(page.getByRole("button", { name: "Вера" })).toBeVisible()
  await field.fill(boris.user.username)
  await expect(page.getByText("Больше ничего не найдено")).toBeVisible()
  await field.fill("никого такого")
  await page.getByRole("button", { name: "Друга ещё нет здесь? Пригласите" }).click()
  await expect(page.getByRole("dialog", { name: "Мой контакт" })).toBeVisible()
})
