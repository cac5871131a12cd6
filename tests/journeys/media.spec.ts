import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, signIn, test } from "../harness/page.ts"

const list = (page: Page) => page.getByRole("log", { name: "Сообщения" })
const rows = (page: Page) => list(page).locator("[id^=msg-]")
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true })
const photo = "public/pwa-192x192.png"

async function attach(page: Page, from: string, files: string[]) {
  await button(page, "Вложение").click()
  const chooser = page.waitForEvent("filechooser")
  await button(page, from).click()
  await (await chooser).setFiles(files)
}

/** Holds the button until the recording's clock has read a second. */
async function record(page: Page, name: "Голосовое" | "Кружок") {
  const clock =
    name === "Кружок" ? page.getByText(/^0:0[1-9] \/ 1:00$/) : page.locator("time", { hasText: /^0:0[1-9]$/ })
  await button(page, name).hover()
  await page.mouse.down()
  await expect(clock).toBeVisible()
  await page.mouse.up()
}

test("albums, a document, a voice note, a round video and a photo for one view arrive once, though the network and the page go", async ({
  browser,
  baseURL,
  person,
}) => {
  const [anna, { user, page: boris }] = await Promise.all([person("Анна Соколова"), person("Борис Ли")])
  const context = await browser.newContext({ baseURL })
  const first = await context.newPage()
  await signIn(first, anna)
  await raise(first, "vm:open-handle", user.username)
  await attach(first, "Галерея", new Array(11).fill(photo))
  await attach(first, "Галерея", ["tests/fakes/clip.mp4"])
  await expect(first.getByText("12 файлов · 2 альбома")).toBeVisible()
  await first.getByPlaceholder("Подпись…").fill("Как мы ездили")

  await context.setOffline(true)
  await button(first, "Отправить").click()
  await attach(first, "Файл", ["README.md"])
  await record(first, "Голосовое")
  await expect(rows(first)).toHaveCount(4)
  await expect(rows(first).last().getByText("отправится само")).toBeVisible()
  await first.close()
  await context.setOffline(false)

  const second = await context.newPage()
  await second.goto("/")
  await second.getByText("Борис Ли").click()
  await boris.getByText("Анна Соколова").click()
  await button(second, "Голосовое").click()
  await record(second, "Кружок")
  const expectAll = async (page: Page) => {
    await expect(rows(page)).toHaveCount(5)
    await expect(list(page).getByTitle("Отправляется")).toHaveCount(0)
    await expect(list(page).getByText("Как мы ездили")).toHaveCount(1)
    const tiles = list(page).getByRole("button", { name: /^(Фото|Видео)$/ })
    await expect(tiles).toHaveCount(12)
    // They can be opened.
    await expect(tiles.and(page.locator(":disabled"))).toHaveCount(0)
    await expect(list(page).getByText("README.md")).toBeVisible()
    await expect(list(page).getByLabel("Видеосообщение").locator("video")).toBeVisible()
  }
  for (const [page, other] of [
    [second, "Борис Ли"],
    [boris, "Анна Соколова"],
  ] as const) {
    await expectAll(page)
    await page.reload()
    await page.getByText(other).click()
    await expectAll(page)
  }

  await attach(second, "Галерея", [photo])
  await second.getByTitle("Один просмотр").click()
  await expect(second.getByText("Фото · один просмотр")).toBeVisible()
  await button(second, "Отправить").click()
  await list(boris).getByText("Один просмотр · нажмите, чтобы открыть").click()
  await expect(boris.getByRole("dialog", { name: "Один просмотр" }).locator("img")).toBeVisible()
  await button(boris, "Закрыть").click()
  for (const page of [boris, second]) await expect(rows(page).last().getByText("Открыто")).toBeVisible()
  await context.close()
})
