import type { Page } from "playwright/test"
import { ask, makeGroup } from "../harness/deeds.ts"
import { expect, hasSaid, type Person, test } from "../harness/page.ts"
import { newPerson } from "../harness/people.ts"

const rowOf = (page: Page, name: string) =>
  page.getByRole("region", { name: "Список чатов" }).getByRole("button").filter({ hasText: name })

async function openDoor(owner: Person) {
  const { chats } = await ask<{ chats: { id: number; name: string }[] }>(owner, "GET", "/api/chats")
  const { id } = chats.find(({ name }) => name === "Поход")!
  const path = `/api/groups/${id}/invite`
  const { chat } = await ask<{ chat: { invite_code: string } }>(owner, "POST", path, { action: "create" })
  return { id, code: chat.invite_code }
}

test("whoever was removed stays out, link or not; a shared link leaves what was typed in its place", async ({
  person,
}) => {
  const [anna, boris] = [await person("Анна"), await person("Борис")]
  await makeGroup(anna, "Поход", boris)
  await expect(rowOf(boris.page, "Поход")).toBeVisible()
  const field = anna.page.getByRole("textbox", { name: "Сообщение" })
  await field.fill("Недописанное")
  const { id, code } = await openDoor(anna)

  // Into the open chat itself.
  await anna.page.getByRole("button", { name: "Действия" }).click()
  await anna.page.getByRole("button", { name: "Поделиться" }).click()
  await anna.page.getByRole("dialog").getByRole("button", { name: "Поход" }).click()
  await expect(field).toHaveValue(new RegExp(`/join/${code}$`))
  await anna.page.getByRole("button", { name: "Отправить" }).click()
  await expect(field).toHaveValue("Недописанное")

  await ask(anna, "DELETE", `/api/groups/${id}/members/${boris.user.id}`)
  await expect(rowOf(boris.page, "Поход")).toHaveCount(0)
  await boris.page.goto(`/join/${code}`)
  await expect(boris.page.getByRole("dialog", { name: "Группа" }).getByText("1 участник")).toBeVisible()
  await boris.page.getByRole("button", { name: "Подать заявку" }).click()
  await hasSaid(boris.page, "Вас удалили из этой группы")
})

test("whoever comes after the group's key has changed sees the photos from before", async ({ person, service }) => {
  const [anna, boris, vera] = await Promise.all([person("Анна"), person("Борис"), person("Вера")])
  // The server keeps the photo for somebody who never comes.
  await makeGroup(anna, "Поход", boris, await newPerson(service.origin, { name: "Галя" }))
  await anna.page.getByRole("button", { name: "Вложение", exact: true }).click()
  const chooser = anna.page.waitForEvent("filechooser")
  await anna.page.getByRole("button", { name: "Галерея", exact: true }).click()
  await (await chooser).setFiles("public/pwa-192x192.png")
  await anna.page.getByRole("button", { name: "Отправить", exact: true }).click()
  await expect(anna.page.getByRole("img", { name: "Доставлено" })).toBeVisible()

  const { id, code } = await openDoor(anna)
  const newKey = anna.page.waitForResponse(
    (response) => response.url().endsWith("/keys") && response.request().method() === "POST",
  )
  await ask(boris, "POST", `/api/chats/${id}/leave`)
  await newKey
  await anna.page.getByRole("textbox", { name: "Сообщение" }).fill("Осталось место")
  await anna.page.getByRole("button", { name: "Отправить" }).click()

  await vera.page.goto(`/join/${code}`)
  await vera.page.getByRole("button", { name: "Подать заявку" }).click()
  await anna.page.getByRole("button", { name: "1 заявка на вступление" }).click()
  await anna.page.getByRole("button", { name: "Принять" }).click()
  await vera.page.keyboard.press("Escape")
  // The list of chats has brought the newest key alone; the older ones come when the chat is drawn.
  await vera.page.route("**/api/chats/*/keys", async (route) => {
    await vera.page.getByRole("log").getByText("Осталось место").waitFor()
    await route.continue()
  })
  await rowOf(vera.page, "Осталось место").click()
  // Not the small copy that the message itself brings.
  const photo = vera.page.getByRole("button", { name: "Фото", exact: true }).locator('img[src^="blob:"]')
  await expect(photo.first()).toBeVisible()
})
