import { raise, say } from "../harness/deeds.ts"
import { expect, hasSaid, loseAnswer, test } from "../harness/page.ts"

test("somebody else can't see what is hidden or write after a complaint, which is made once", async ({ person }) => {
  const [{ page: anna }, { user, page: boris }] = await Promise.all([person("Анна", "desktop"), person("Борис")])
  const goTo = (name: string) => anna.getByRole("navigation", { name: "Разделы" }).getByRole("button", { name }).click()
  await raise(anna, "vm:open-handle", user.username)
  await say(anna, "Привет")
  await boris.getByText("Анна").click()
  await say(boris, "Переведи мне денег")
  await expect(boris.getByText("в сети", { exact: true })).toBeVisible()

  await goTo("Настройки")
  await anna.getByRole("group", { name: "Кто видит, когда я в сети" }).getByRole("button", { name: "Никто" }).click()
  await expect(boris.getByText("был(а) недавно")).toBeVisible()

  // A time changes at every digit, and the connection is slow.
  await anna.getByRole("switch", { name: "Не беспокоить" }).click()
  const from = anna.getByLabel("с", { exact: true })
  await expect(from).toHaveValue("23:00")
  const saved = anna.waitForResponse((response) => Boolean(response.request().postData()?.includes("21:00")))
  let go = () => {}
  const typed = new Promise<void>((resolve) => {
    go = resolve
  })
  await anna.route("**/api/privacy", (route) => typed.then(() => route.continue()))
  for (const time of ["02:00", "21:00"]) await from.fill(time)
  go()
  await saved
  await anna.reload()
  await goTo("Настройки")
  await expect(from).toHaveValue("21:00")

  await goTo("Чаты")
  await anna.getByRole("region", { name: "Список чатов" }).getByText("Борис").click()
  await expect(anna.getByRole("textbox", { name: "Сообщение" })).toBeVisible()
  await anna.getByRole("button", { name: "Борис" }).last().click()
  await anna.getByRole("dialog", { name: "Контакт" }).getByRole("button", { name: "Пожаловаться" }).click()
  const report = anna.getByRole("dialog", { name: "Пожаловаться: Борис" })
  await report.getByRole("button", { name: "Мошенничество" }).click()
  await report.getByRole("switch", { name: "И заблокировать" }).click()
  await loseAnswer(anna, "**/api/reports")
  await report.getByRole("button", { name: "Отправить" }).click()
  await hasSaid(anna, "Нет соединения с сервером")
  await report.getByRole("button", { name: "Отправить" }).click()
  await hasSaid(anna, "Жалоба отправлена")
  await expect(boris.getByRole("textbox", { name: "Сообщение" })).toHaveCount(0)
  await expect(anna.getByText("Мы рассмотрели вашу жалобу")).toBeVisible()
})
