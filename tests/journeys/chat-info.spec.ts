import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, test } from "../harness/page.ts"

const sheet = (page: Page) => page.getByRole("dialog", { name: "Контакт" })
async function openInfo(page: Page, name: string) {
  // Until the chat is open, the last one is its row in the list.
  await expect(page.getByRole("button", { name: "Вложение", exact: true })).toBeVisible()
  await page.getByRole("button", { name }).last().click()
}

test("two people see the same safety code, and what they sent each other, also after a failed load", async ({
  person,
}) => {
  const [{ page: anna }, { user, page: boris }] = await Promise.all([person("Анна"), person("Борис")])
  await raise(anna, "vm:open-handle", user.username)
  const pages = "**/api/chats/*/messages?files=1*"
  await anna.route(pages, (route) => route.abort())
  await openInfo(anna, "Борис")
  await expect(sheet(anna).getByText("Не удалось загрузить")).toBeVisible()
  await anna.unroute(pages)
  // A connection that comes only now brings the answer by itself.
  const nothing = sheet(anna).getByText("В этом чате пока нет фото, видео и файлов")
  await sheet(anna).getByRole("button", { name: "Повторить" }).or(nothing).click()
  await expect(nothing).toBeVisible()
  await anna.keyboard.press("Escape")

  await anna.getByRole("button", { name: "Вложение", exact: true }).click()
  const chooser = anna.waitForEvent("filechooser")
  await anna.getByRole("button", { name: "Галерея", exact: true }).click()
  await (await chooser).setFiles(["public/pwa-192x192.png", "tests/fakes/clip.mp4"])
  await anna.getByPlaceholder("Подпись…").fill("Отсюда: https://example.com/photos")
  await anna.getByRole("button", { name: "Отправить", exact: true }).click()

  await boris.route("**/uploads/**", (route) => route.abort())
  await boris.getByText("Анна").click()
  await openInfo(boris, "Анна")
  const video = sheet(boris).getByLabel("Видео", { exact: true })
  await video.click()
  await expect(video).toHaveAttribute("title", "Нет соединения с сервером")
  await boris.unroute("**/uploads/**")
  await video.click()
  await expect(boris.getByRole("dialog", { name: "Видео" }).locator("video")).toBeVisible()
  await boris.keyboard.press("Escape")
  await sheet(boris).getByRole("button", { name: "Ссылки 1" }).click()
  await expect(sheet(boris).getByText("example.com/photos")).toBeVisible()

  await openInfo(anna, "Борис")
  const code = sheet(anna).getByRole("status")
  await expect(code).toHaveText(/^(\d{5}\s?){12}$/)
  await expect(sheet(boris).getByRole("status")).toHaveText(await code.innerText())
  await sheet(anna).getByRole("button", { name: "Коды совпали" }).click()
  await anna.keyboard.press("Escape")
  await openInfo(anna, "Борис")
  await expect(sheet(anna).getByRole("button", { name: "Код проверен" })).toBeVisible()
})
