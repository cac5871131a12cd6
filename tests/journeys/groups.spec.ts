import type { Page } from "playwright/test"
import { makeGroup, say } from "../harness/deeds.ts"
import { expect, hasSaid, test } from "../harness/page.ts"

const rowOf = (page: Page, name: string) =>
  page.getByRole("region", { name: "Список чатов" }).getByRole("button").filter({ hasText: name })
const sheet = (page: Page, name: string) => page.getByRole("dialog", { name, exact: true })
const bubble = (page: Page, text: string) => page.locator(".messages").getByText(text)

test("a group lets people in by request, gives rights, removes somebody for good, and its log tells it", async ({
  person,
}) => {
  const [owner, admin, newcomer] = await Promise.all([person("Анна"), person("Борис", "desktop"), person("Глеб")])
  const [anna, boris, gleb] = [owner.page, admin.page, newcomer.page]
  await makeGroup(owner, "Поход", admin)
  await say(anna, "Выходим в субботу")

  // The link, and a request by it.
  await anna.getByRole("button", { name: "Поход" }).first().click()
  const info = sheet(anna, "Группа")
  await info.getByRole("button", { name: "Ссылка-приглашение" }).click()
  await anna.getByRole("button", { name: "Создать ссылку" }).click()
  const link = await sheet(anna, "Ссылка-приглашение").getByText("/join/").innerText()
  await anna.keyboard.press("Escape")
  const path = link.slice(link.indexOf("/join/"))
  await gleb.goto(path)
  await gleb.getByRole("button", { name: "Подать заявку" }).click()
  await info.getByRole("button", { name: "Ждут ответа: 1" }).click()
  await anna.getByRole("button", { name: "Принять" }).click()
  await expect(sheet(anna, "Заявки на вступление").getByText("Заявок нет")).toBeVisible()
  await anna.keyboard.press("Escape")
  await gleb.goto("/")
  await rowOf(gleb, "Поход").click()
  await expect(bubble(gleb, "Выходим в субботу")).toBeVisible()

  // An administrator without one of his rights.
  await info.getByRole("button", { name: "Борис" }).click()
  await anna.getByRole("button", { name: "Назначить администратором" }).click()
  await expect(info.getByText("админ", { exact: true })).toBeVisible()
  await info.getByRole("button", { name: "Борис" }).click()
  await anna.getByRole("button", { name: "Права администратора" }).click()
  const right = anna.getByRole("switch", { name: "Ссылка и заявки" })
  await anna.route("**/rights", (route) => route.fulfill({ status: 503, json: { error: "Сервер занят" } }))
  await right.click()
  await hasSaid(anna, "Сервер занят")
  await expect(right).toBeChecked()
  await anna.unroute("**/rights")
  await right.click()
  await expect(right).toBeEnabled()
  await expect(right).not.toBeChecked()

  // He removes the newcomer, who can neither read on nor come back.
  await rowOf(boris, "Поход").click()
  await boris.getByRole("button", { name: "Поход" }).last().click()
  await expect(sheet(boris, "Группа").getByRole("button", { name: "Журнал действий" })).toBeVisible()
  await expect(sheet(boris, "Группа").getByRole("button", { name: "Ссылка-приглашение" })).toHaveCount(0)
  await boris.getByRole("dialog").getByRole("button", { name: "Глеб" }).click()
  await boris.getByRole("button", { name: "Удалить из группы" }).click()
  await boris.getByRole("button", { name: "Удалить", exact: true }).click()
  await hasSaid(boris, "Глеб удалён(а)")
  await expect(sheet(boris, "Группа").getByText("2 участника")).toBeVisible()
  await expect(bubble(gleb, "Выходим в субботу")).toHaveCount(0)
  await gleb.goto(path)
  await gleb.getByRole("button", { name: "Подать заявку" }).click()
  await hasSaid(gleb, "Вас удалили из этой группы")
  await boris.keyboard.press("Escape")
  await say(boris, "Глеб не идёт")

  const log = "**/api/groups/*/log"
  await anna.keyboard.press("Escape")
  await anna.keyboard.press("Escape")
  await expect(bubble(anna, "Глеб не идёт")).toBeAttached()
  await anna.route(log, (route) => route.abort())
  await info.getByRole("button", { name: "Журнал действий" }).click()
  await expect(anna.getByText("Не удалось загрузить")).toBeVisible()
  await anna.unroute(log)
  await anna.getByRole("button", { name: "Повторить" }).click()
  for (const line of [
    "Борис удалил(а) из группы: Глеб",
    "Анна изменил(а) права администратора: Борис",
    "Анна принял(а) заявку: Глеб",
  ]) {
    await expect(sheet(anna, "Журнал действий").getByText(line)).toBeVisible()
  }
})
