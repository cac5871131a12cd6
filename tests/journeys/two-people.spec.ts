import type { Page } from "playwright/test"
import { raise } from "../harness/deeds.ts"
import { expect, test } from "../harness/page.ts"

/** Everything that the page sends, in requests and on the socket. */
function record(page: Page): string[] {
  const sent: string[] = []
  page.on("request", (request) => {
    sent.push(decodeURIComponent(request.url()), JSON.stringify(request.headers()))
    const body = request.postDataBuffer()
    if (body) sent.push(body.toString())
  })
  page.on("websocket", (socket) => socket.on("framesent", ({ payload }) => sent.push(payload.toString())))
  return sent
}

const field = (page: Page) => page.getByRole("textbox", { name: "Сообщение" })
const list = (page: Page) => page.getByRole("log", { name: "Сообщения" })
const bubble = (page: Page, text: string) => list(page).locator("[id^=msg-]").filter({ hasText: text }).last()
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true })

async function say(page: Page, text: string) {
  await field(page).fill(text)
  await field(page).press("Enter")
}

async function choose(page: Page, text: string, action: string) {
  await bubble(page, text).getByText(text).click({ button: "right" })
  await button(page, action).click()
}

/** Both sides show the same messages in the same order, and nothing waits. */
async function expectSame(a: Page, b: Page, texts: string[]) {
  for (const page of [a, b]) {
    const rows = list(page).locator("[id^=msg-]")
    await expect(rows).toHaveText(texts.map((text) => new RegExp(text)))
    await expect(list(page).getByTitle("Отправляется")).toHaveCount(0)
  }
}

const escapeLetters = (text: string) =>
  text.replace(/[^ -~]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`)

test("two people write to each other, across reloads, a lost network and a restart of the service", async ({
  person,
  service,
}) => {
  const [{ page: anna }, { page: boris, user }] = await Promise.all([person("Анна Соколова"), person("Борис Ли")])
  const sent = [anna, boris].map(record)
  // The socket that stands already is not heard.
  await Promise.all([anna.reload(), boris.reload()])
  await expect(anna.getByRole("heading", { name: "Чаты" })).toBeVisible()
  await raise(anna, "vm:open-handle", user.username)

  await say(anna, "Привет, Борис!")
  await say(anna, "Идём завтра в театр?")
  await expect(bubble(anna, "театр").getByTitle("Доставлено")).toBeVisible()
  await boris.getByText("Анна Соколова").click()
  await expect(list(boris).getByText("Непрочитанные сообщения")).toBeVisible()
  await expect(bubble(anna, "театр").getByTitle("Прочитано")).toBeVisible()

  // It stands for a moment only.
  const isTyping = anna.getByText("Борис Ли печатает…").waitFor()
  await Promise.all([isTyping, field(boris).pressSequentially("Да")])
  await expect(anna.getByText("Борис Ли печатает…")).toBeHidden()

  // A draft and what it answers outlive a reload.
  await choose(boris, "театр", "Ответить")
  await field(boris).fill("Да, в семь у входа")
  await boris.reload()
  await boris.getByText("Анна Соколова").click()
  await expect(boris.getByText("Ответ Анна Соколова")).toBeVisible()
  await expect(field(boris)).toHaveValue("Да, в семь у входа")
  await button(boris, "Отправить").click()
  await expect(bubble(anna, "в семь").getByText("Идём завтра в театр?")).toBeVisible()

  await choose(boris, "в семь", "Изменить")
  await field(boris).fill("Да, в восемь у входа")
  await button(boris, "Сохранить").click()
  await expect(bubble(anna, "в восемь").getByText("изм.")).toBeVisible()
  await choose(anna, "в восемь", "👍")
  await expect(bubble(boris, "в восемь").getByRole("button", { name: /👍/ })).toBeVisible()

  // Both write while one of them has no network.
  await anna.context().setOffline(true)
  await say(anna, "Пишу из метро")
  await expect(bubble(anna, "метро").getByText("отправится само")).toBeVisible()
  await say(boris, "Ты где?")
  await expect(bubble(boris, "Ты где").getByTitle(/^(Отправлено|Доставлено)$/)).toBeVisible()
  await anna.context().setOffline(false)
  await expect(bubble(boris, "метро")).toBeVisible({ timeout: 40_000 })

  // And while the service is down.
  await service.stop()
  await say(boris, "Сервер лежит")
  await expect(bubble(boris, "Сервер лежит").getByText("отправится само")).toBeVisible({ timeout: 40_000 })
  await service.startAgain()
  await expect(bubble(anna, "Сервер лежит")).toBeVisible({ timeout: 40_000 })
  const texts = ["Привет, Борис!", "театр", "в восемь", "Ты где\\?", "метро", "Сервер лежит"]
  await expectSame(anna, boris, texts)
  await anna.reload()
  await anna.getByText("Борис Ли").click()
  await expectSame(anna, boris, texts)

  const secrets = ["Привет", "театр", "входа", "метро", "лежит", "Ты где"]
  const readable = secrets.flatMap((text) => [
    text,
    escapeLetters(text),
    Buffer.from(text).toString("base64").slice(0, 10),
  ])
  for (const texts of sent) {
    for (const known of ["typing:start", '"type":"e2e"']) expect(texts.some((text) => text.includes(known))).toBe(true)
    expect(texts.filter((text) => readable.some((secret) => text.includes(secret)))).toEqual([])
  }
})
