import type { Page } from "playwright/test"
import { expect, hasSaid, lockApp, lockAtOnce, loseAnswer, test } from "../harness/page.ts"

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true }).first()

const APP = `<!doctype html><h1>Заказ</h1><script>
  const tell = (eventType, eventData = {}) => parent.postMessage(JSON.stringify({ eventType, eventData }), "*")
  const user = JSON.parse(new URLSearchParams(new URLSearchParams(location.hash.slice(1)).get("tgWebAppData")).get("user"))
  document.querySelector("h1").textContent = "Заказ для " + user.first_name
  addEventListener("message", ({ data }) => {
    const { eventType, eventData } = JSON.parse(data)
    if (eventType === "main_button_pressed") {
      const buttons = [{ id: "yes", type: "destructive", text: "Да, без сахара" }, { id: "no", type: "cancel" }]
      tell("web_app_open_popup", { title: "Точно?", message: "Сахара не будет", buttons })
    }
    if (eventType === "popup_closed" && eventData.button_id === "yes") tell("web_app_data_send", { data: "без сахара" })
  })
  if (document.featurePolicy.allowsFeature("camera")) document.body.append("камера")
  tell("web_app_ready")
  tell("web_app_setup_main_button", { is_visible: true, text: "Заказать" })
</script>`

test("a bot offers keys, sells something once, and opens its maker's page", async ({ person }) => {
  const { page } = await person("Анна")
  // The chat list behind it shows the last words too.
  const log = page.getByRole("log")
  await page.getByRole("textbox", { name: "Поиск" }).fill("cafe_bot")
  await button(page, /Кофейня/).click()
  await expect(log.getByText("Что вам сварить?")).toBeVisible()
  await page.getByTitle("Меню бота").click()
  await page.getByRole("menuitem", { name: /menu/ }).click()
  await page.getByRole("group", { name: "Кнопки бота" }).getByRole("button", { name: "Меню" }).click()
  await expect(log.getByText("Капучино, 300 мл")).toBeVisible()
  await button(page, "Где вы?").click()
  await button(page, "Понятно").click()

  // Paid, and the answer is lost: pressed again it costs nothing more.
  await loseAnswer(page, "**/api/bots/callback")
  const pay = async () => {
    await button(page, "Оплатить 3 USDT VLM").click()
    const dialog = page.getByRole("dialog", { name: "Оплатить счёт с баланса?" })
    await expect(dialog).toContainText("с баланса спишется 3 USDT VLM")
    await dialog.getByRole("button", { name: "Оплатить 3 USDT VLM" }).click()
  }
  await pay()
  await expect(log.getByText("Спасибо! Уже варим.")).toBeVisible()
  await pay()
  await hasSaid(page, "Оплачено с баланса")
  await expect(log.getByText("Спасибо! Уже варим.")).toHaveCount(1)

  await page.route("https://bot.test/**", (route) =>
    route.fulfill({ contentType: "text/html; charset=utf-8", body: APP }),
  )
  await page.getByRole("textbox", { name: "Сообщение" }).fill("приложение https://bot.test/order")
  await button(page, "Отправить").click()
  await button(page, "Открыть приложение").click()
  // It neither films nor listens by what the messenger was allowed for its calls.
  const mayFilm = () => page.frameLocator("iframe").getByText("камера")
  await expect(page.frameLocator("iframe").getByText("Заказ для Анна")).toBeVisible()
  await expect(mayFilm()).toHaveCount(0)
  await button(page, "Доступ к камере, микрофону и месту").click()
  await button(page, "Дать доступ").click()
  await expect(mayFilm()).toBeVisible()
  await loseAnswer(page, "**/api/bots/webapp/data")
  for (const _ of ["lost", "answered"]) {
    await button(page, "Заказать").click()
    await button(page, "Да, без сахара").click()
  }
  await expect(page.locator("iframe")).toHaveCount(0)
  await expect(page.getByRole("log").getByText("Получено: без сахара")).toHaveCount(1)
})

const BAD_APP = `<!doctype html><input><script>
  const ask = () => parent.postMessage({ eventType: "web_app_open_popup", eventData: { message: "Останьтесь!" } }, "*")
  const lead = () => parent.postMessage({ eventType: "web_app_open_link", eventData: { url: location.href } }, "*")
  addEventListener("message", ({ data }) => {
    if (JSON.parse(data).eventType !== "popup_closed") return
    ask()
    setInterval(lead, 50)
  })
  const field = document.querySelector("input")
  field.onkeydown = ({ key }) => key === "Enter" && ask()
</script>`

test("a bot's page doesn't take the keys of the PIN, and can't keep anybody in", async ({ person }) => {
  const anna = await person("Анна")
  const { page } = anna
  await lockAtOnce(anna)
  await page.getByRole("textbox", { name: "Поиск" }).fill("cafe_bot")
  await button(page, /Кофейня/).click()
  await page.route("https://bot.test/**", (route) =>
    route.fulfill({ contentType: "text/html; charset=utf-8", body: BAD_APP }),
  )
  await page.getByRole("textbox", { name: "Сообщение" }).fill("приложение https://bot.test/bad")
  await button(page, "Отправить").click()
  await button(page, "Открыть приложение").click()
  const field = page.frameLocator("iframe").getByRole("textbox")
  await field.fill("Анна")

  await lockApp(page)
  await page.keyboard.type("1234")
  await expect(page.getByText("Введите PIN-код")).toBeHidden()
  await expect(field).toHaveValue("")

  await field.dispatchEvent("keydown", { key: "Enter" })
  const question = page.getByRole("dialog").filter({ hasText: "Останьтесь!" })
  await expect(question).toBeVisible()
  // Between two questions is time enough to leave.
  await page.clock.install()
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 10_000)
  await page.evaluate(() => {
    window.open = () => null
  })
  await question.getByRole("button", { name: "Закрыть" }).last().click()
  await page.clock.runFor(50)
  const link = page.getByRole("dialog", { name: "Открыть ссылку?" })
  await expect(link).toBeVisible()
  await page.clock.runFor(500)
  await link.getByRole("button", { name: "Отмена" }).click()
  await page.clock.runFor(300)
  await page.getByTitle("Закрыть", { exact: true }).click()
  await page.clock.resume()
  await expect(page.locator("iframe")).toHaveCount(0)
})

test("the owner of an 18+ channel shows themselves, and it is published", async ({ person }) => {
  const { page } = await person("Анна")
  await button(page, "Новый чат").click()
  await page.getByRole("dialog", { name: "Создать" }).getByText("Канал", { exact: true }).click()
  await page.getByLabel("Название").fill("Ночной эфир")
  await page.getByRole("switch", { name: "Канал 18+" }).click()
  await button(page, "Создать канал").click()
  await button(page, "Назад").click()
  await button(page, /Модерация Vellomirk/).click()
  await button(page, "Включить камеру").click()
  const sheet = page.getByRole("dialog", { name: "Камера для проверки" })
  await sheet.getByRole("button", { name: "Включить камеру" }).click()
  await hasSaid(page, "Модератор смотрит")
  await hasSaid(page, "Проверка завершена — камера выключена")
  await expect(page.getByRole("log").getByText("проверен и опубликован")).toBeVisible()
})
