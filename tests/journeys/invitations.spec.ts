import type { Page } from "playwright/test"
import { expect, type Person, test } from "../harness/page.ts"

const rowOf = (page: Page, name: string) =>
  page.getByRole("region", { name: "Список чатов" }).getByRole("button").filter({ hasText: name })

async function ask<T>({ page, tokens }: Person, path: string, data?: object): Promise<T> {
  const headers = { Authorization: `Bearer ${tokens.access_token}` }
  const reply = await page.request.fetch(path, { method: data ? "POST" : "GET", headers, data })
  return reply.json()
}

test("whoever was removed stays out, link or not; a shared link leaves what was typed in its place", async ({
  person,
}) => {
  const [anna, boris] = [await person("Анна"), await person("Борис")]
  await ask(anna, "/api/contacts", { username: boris.user.username })
  await anna.page.getByRole("button", { name: "Новый чат" }).first().click()
  await anna.page.getByRole("dialog", { name: "Создать" }).getByText("Группа", { exact: true }).click()
  await anna.page.getByRole("button", { name: "Борис" }).click()
  await anna.page.getByPlaceholder("Название группы").fill("Поход")
  await anna.page.getByRole("button", { name: "Создать группу (1)" }).click()
  await expect(rowOf(boris.page, "Поход")).toBeVisible()
  const field = anna.page.getByRole("textbox", { name: "Сообщение" })
  await field.fill("Недописанное")
  const { chats } = await ask<{ chats: { id: number; name: string }[] }>(anna, "/api/chats")
  const group = chats.find(({ name }) => name === "Поход")!
  const { chat } = await ask<{ chat: { invite_code: string } }>(anna, `/api/groups/${group.id}/invite`, {
    action: "create",
  })

  // Into the open chat itself.
  await anna.page.getByRole("button", { name: "Действия" }).click()
  await anna.page.getByRole("button", { name: "Поделиться" }).click()
  await anna.page.getByRole("dialog").getByRole("button", { name: "Поход" }).click()
  await expect(field).toHaveValue(new RegExp(`/join/${chat.invite_code}$`))
  await anna.page.getByRole("button", { name: "Отправить" }).click()
  await expect(field).toHaveValue("Недописанное")

  await anna.page.request.delete(`/api/groups/${group.id}/members/${boris.user.id}`, {
    headers: { Authorization: `Bearer ${anna.tokens.access_token}` },
  })
  await expect(rowOf(boris.page, "Поход")).toHaveCount(0)
  await boris.page.goto(`/join/${chat.invite_code}`)
  await expect(boris.page.getByRole("dialog", { name: "Группа" }).getByText("1 участник")).toBeVisible()
  await boris.page.getByRole("button", { name: "Подать заявку" }).click()
  await expect(boris.page.getByText("Вас удалили из этой группы")).toBeVisible()
})
